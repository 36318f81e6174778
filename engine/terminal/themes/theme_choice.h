// Which theme shows.
#pragma once

#include "engine/config/values/theme_value.h"
#include "engine/terminal/themes/theme_sources.h"

namespace tarv::terminal {

// What TARV_THEME says, else the `theme` setting.
struct ThemeWish {
  ThemeValue value;
  bool fromEnvironment = false;
};
ThemeWish wishedTheme(const std::optional<std::string>& setting);

// A named theme for a dark or a light terminal.
struct ChosenTheme {
  std::optional<TerminalTheme> theme;  // nothing: tarv's own colours show
  ThemeSource source = ThemeSource::none;
  ThemeFolder folder = {};
  std::string name;                          // of its file: ocean-light may stand in for ocean-dark
  std::optional<ThemeFailure> failure = {};  // none either when it isn't made for this terminal
  std::vector<ThemeProblem> problems = {};
};
ChosenTheme chooseTheme(const ThemeSources& sources, std::string_view name, bool light);

// ocean-dark, if ocean-light is asked for its dark form; nothing when the name tells no other mode.
std::optional<std::string> counterpart(std::string_view name, bool light);

// The theme to write with. Reads files only for a theme that has one.
TerminalTheme activeTheme(const std::optional<std::string>& setting);

}  // namespace tarv::terminal
