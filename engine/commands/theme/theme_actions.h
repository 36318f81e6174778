// The actions of `tarv theme` that report something.
#pragma once

#include "engine/commands/command.h"
#include "engine/config/settings/settings_listing.h"
#include "engine/terminal/themes/theme_choice.h"

namespace tarv::theme_cli {

// The theme that is wished for, and where that is said: "env", "workspace", "global" or "default".
struct Wish {
  ThemeValue value;
  std::string_view origin = "default";
};
std::expected<Wish, UnreadableSettings> readWish();

Result<int> listThemes(const CommandCall& call, const Wish& wish);
Result<int> showTheme(const CommandCall& call, const Wish& wish);
// By name, or by the path of a file.
Result<int> checkTheme(const CommandCall& call, std::string_view target);

// "colors.tag "red" is not a color: ...; did you mean ...?"
std::string problemLine(const terminal::ThemeProblem& problem);
// What the key of an unknown_key problem was probably meant to be; empty when nothing is near.
std::string_view suggestionFor(const terminal::ThemeProblem& problem);
// A file's problems as far as reports name them, errors before warnings when there are too many.
std::vector<terminal::ThemeProblem> listedProblems(std::vector<terminal::ThemeProblem> problems);

}  // namespace tarv::theme_cli
