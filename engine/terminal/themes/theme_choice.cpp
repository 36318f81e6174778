#include "engine/terminal/themes/theme_choice.h"

#include "engine/config/values/theme_value.h"
#include "engine/terminal/themes/terminal_mode.h"

namespace tarv::terminal {

TerminalTheme activeTheme(const std::optional<std::string>& setting) {
  const ThemeValue value = values::parseTheme(setting.value_or("")).value_or(ThemeValue());
  switch (value.kind) {
    case ThemeValue::Kind::off:
      return colorlessTheme();
    case ThemeValue::Kind::light:
    case ThemeValue::Kind::dark:
      return baseTheme(value.kind == ThemeValue::Kind::light);
    case ThemeValue::Kind::tarv:
    case ThemeValue::Kind::named:  // LATER: themes from files and tarv's other ones
      break;
  }
  return baseTheme(isLightTerminal().value_or(false));
}

}  // namespace tarv::terminal
