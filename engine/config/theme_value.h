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

namespace theme {

// "off", "tarv", "light" and "dark" in any case; any other text names a theme. Nothing for an empty text.
std::optional<ThemeValue> parseValue(std::string_view text);
// 1 to 64 letters, digits, '-', '_' and '.'; neither "." nor "..".
bool isValidName(std::string_view name);

}  // namespace theme
}  // namespace tarv
