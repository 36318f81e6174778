/*
 * Decides which theme to write with, from TARV_THEME, the setting and the mode of the terminal.
 * activeTheme takes the wish apart, and for a named theme chooseTheme finds the source, reads the
 * file and, if that is for the other mode, tries its counterpart. Whatever yields no theme ends in
 * tarv's own colours.
 */
#include "engine/terminal/themes/theme_choice.h"

#include "engine/base/text/text.h"
#include "engine/config/settings/env.h"
#include "engine/terminal/themes/terminal_mode.h"

namespace tarv::terminal {

namespace {

// For a terminal that may be light or dark: its own cyan and green can be read on both.
TerminalTheme themeForAnyMode() {
  TerminalTheme theme = baseTheme(false);
  theme[ThemeSlot::inlineCode] = Style("\x1b[38;5;6m");
  theme[ThemeSlot::taskCompleted] = Style("\x1b[38;5;2m");
  return theme;
}

}  // namespace

ThemeWish wishedTheme(const std::optional<std::string>& setting) {
  if (const auto text = settings::envText("TARV_THEME")) return {*values::parseTheme(*text), true};
  return {values::parseTheme(setting.value_or("")).value_or(ThemeValue()), false};
}

std::optional<std::string> counterpart(std::string_view name, bool light) {
  const std::size_t mark = name.find_last_of("-_");
  // Without a mark, or with nothing before it as in "-dark", there is no pair to look for.
  if (mark == name.npos || mark == 0) return {};
  const std::string_view mode = name.substr(mark + 1);
  if (!text::equalsIgnoreCase(mode, light ? "dark" : "light")) return {};
  std::string other(name.substr(0, mark + 1));
  other += light ? "light" : "dark";
  // Carries over the case of the first letter alone: Ocean-Dark gives Ocean-Light, and OCEAN-DARK
  // gives OCEAN-Light.
  if (text::isUpper(mode[0])) other[mark + 1] = text::toUpper(other[mark + 1]);
  return other;
}

ChosenTheme chooseTheme(const ThemeSources& sources, std::string_view name, bool light) {
  const auto [source, folder] = sources.find(name);
  ChosenTheme chosen{.theme = {}, .source = source, .folder = folder, .name = std::string(name)};
  if (source == ThemeSource::shipped) chosen.theme = loadShipped(*findShipped(name), light, hasTrueColor());
  if (source == ThemeSource::twoMods) chosen.failure = ThemeFailure::inTwoMods;
  if (source != ThemeSource::file && source != ThemeSource::mod) return chosen;

  ThemeFile file = readThemeFile(folder, name);
  // The counterpart is tried only after the named file has loaded, so a broken file keeps its own
  // failure.
  if (const auto other = counterpart(name, light); other && file.theme && file.theme->isLight != light) {
    ThemeFile second = readThemeFile(folder, *other);
    // A counterpart that exists but is broken still replaces the first file, so that its failure
    // and problems are the ones told.
    if (second.theme || second.failure != ThemeFailure::missingFile) {
      file = std::move(second);
      chosen.name = *other;
    }
  }
  chosen.problems = std::move(file.problems);
  if (!file.theme) {
    chosen.failure = file.failure;
  } else if (file.theme->isLight == light) {
    chosen.theme = std::move(file.theme);
  }
  return chosen;
}

TerminalTheme activeTheme(const std::optional<std::string>& setting) {
  const ThemeValue value = wishedTheme(setting).value;
  const std::optional<bool> light = isLightTerminal();
  switch (value.kind) {
    case ThemeValue::Kind::off:
      return colorlessTheme();
    case ThemeValue::Kind::light:
    case ThemeValue::Kind::dark:
      return baseTheme(value.kind == ThemeValue::Kind::light);
    case ThemeValue::Kind::tarv:
      break;
    case ThemeValue::Kind::named:
      // While the mode is unknown, a named theme is chosen as for a dark terminal.
      if (auto chosen = chooseTheme(ThemeSources(), value.name, light.value_or(false)); chosen.theme)
        return *chosen.theme;
  }
  return light ? baseTheme(*light) : themeForAnyMode();
}

}  // namespace tarv::terminal
