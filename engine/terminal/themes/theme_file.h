// A theme in a folder of themes: NAME.json.
#pragma once

#include "engine/terminal/themes/theme_parser.h"

namespace tarv::terminal {

enum class ThemeFailure : std::uint8_t {
  notJson,
  notATheme,
  tooLarge,
  notAFile,
  unreadable,
  danglingLink,
  inTwoMods,
  reservedName,
  badName,
  missingFile,
};
std::string_view failureName(ThemeFailure failure);     // "too_large"
std::string_view failureMessage(ThemeFailure failure);  // "is over 1 MB"

struct ThemeFolder {
  std::string path;
  std::string mod;  // the mod that it belongs to; empty: the user's own
};

struct ThemeFile {
  std::optional<TerminalTheme> theme;
  ThemeFailure failure = ThemeFailure::missingFile;  // why there is none
  std::vector<ThemeProblem> problems;
};
// Links are followed in the user's own folder only. Without a name in it the theme is called by that of its
// file.
ThemeFile readThemeFile(const ThemeFolder& folder, std::string_view name);

// "~/.tarv/themes/x.json", as messages name it.
std::string shownPath(const ThemeFolder& folder, std::string_view name);
// "~/.tarv/themes/x.json is not a theme tarv can read (type "blue" must be ...)"
std::string failureLine(std::string_view name, std::string_view mod, ThemeFailure failure,
                        std::string_view summary = {});

}  // namespace tarv::terminal
