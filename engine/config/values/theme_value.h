// What the `theme` setting holds. The terminal resolves a named theme.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv {

struct ThemeValue {
  enum class Kind : std::uint8_t { off, tarv, light, dark, named };
  Kind kind = Kind::tarv;
  std::string name;  // for `named`
};

namespace values {

// "off", "tarv", "light" and "dark" in any case; any other text names a theme. Nothing for an empty text.
std::optional<ThemeValue> parseTheme(std::string_view text);
// 1 to 64 letters, digits, '-', '_' and '.'; neither "." nor "..".
bool isThemeName(std::string_view name);

}  // namespace values
}  // namespace tarv
