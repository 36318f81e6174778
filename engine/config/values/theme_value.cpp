/*
 * Turns the text of a theme setting into a built-in kind or a named theme.
 */
#include "engine/config/values/theme_value.h"

#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"

namespace tarv::values {

std::optional<ThemeValue> parseTheme(std::string_view text) {
  using Kind = ThemeValue::Kind;
  constexpr std::pair<std::string_view, Kind> words[] = {
      {"off", Kind::off}, {"tarv", Kind::tarv}, {"light", Kind::light}, {"dark", Kind::dark}};
  if (text.empty()) return {};
  for (const auto& [word, kind] : words) {
    if (text::equalsIgnoreCase(text, word)) return ThemeValue{kind, {}};
  }
  // The name keeps its case and is not checked here: "my theme" gives a named theme although
  // isThemeName refuses the space.
  return ThemeValue{Kind::named, std::string(text)};
}

bool isThemeName(std::string_view name) {
  return values::isShortName(name, 64);
}

}  // namespace tarv::values
