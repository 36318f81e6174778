/*
 * Sorts the text of a theme setting into one of four fixed kinds or a named theme. parseValue
 * doesn't check a name's form; isValidName is the separate test for that.
 */
#include "engine/config/theme_value.h"

#include "engine/base/text.h"
#include "engine/config/value_words.h"

namespace tarv::theme {

std::optional<ThemeValue> parseValue(std::string_view text) {
  using Kind = ThemeValue::Kind;
  constexpr std::pair<std::string_view, Kind> words[] = {
      {"off", Kind::off}, {"tarv", Kind::tarv}, {"light", Kind::light}, {"dark", Kind::dark}};
  if (text.empty()) return {};
  for (const auto& [word, kind] : words) {
    if (text::equalsIgnoreCase(text, word)) return ThemeValue{kind, {}};
  }
  // Keeps the name's case: "Darker" stays "Darker".
  return ThemeValue{Kind::named, std::string(text)};
}

bool isValidName(std::string_view name) {
  return settings::isShortName(name, 64);
}

}  // namespace tarv::theme
