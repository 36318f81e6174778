// Looks at a named theme as a whole, before and after it is chosen.
#pragma once

#include "engine/terminal/themes/theme_choice.h"

namespace tarv::terminal {

struct ThemeReport {
  std::string path;  // as messages name it
  std::string mod;
  std::optional<bool> light = {};  // of one that loads
  std::optional<ThemeFailure> failure =
      {};  // why the file can't be read; else the problems say what is wrong
  std::vector<ThemeProblem> problems = {};

  bool loads() const { return light.has_value(); }
};

struct ThemeCheck {
  ThemeSource source = ThemeSource::none;
  std::vector<ThemeReport> files = {};  // its own file, and those for the other kind of terminal
};
ThemeCheck checkTheme(const ThemeSources& sources, std::string_view name);
ThemeReport checkThemeFile(std::string_view path);

// For a new value of the `theme` setting: the message that refuses one that no theme has or that does not
// load ...
std::optional<std::string> refuseTheme(std::string_view value);
// ... and what is to be said of one that was saved.
std::optional<std::string> warnOfTheme(std::string_view value);

}  // namespace tarv::terminal
