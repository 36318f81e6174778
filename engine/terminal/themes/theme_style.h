// Colours and styles as theme files write them, and the escape sequences that they become.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::terminal {

struct Rgb {
  std::uint8_t red = 0, green = 0, blue = 0;
  bool operator==(const Rgb&) const = default;
};

struct Rgba : Rgb {
  std::uint8_t alpha = 255;
};
// #RGB, #RRGGBB or #RRGGBBAA.
std::optional<Rgba> parseHexColor(std::string_view text);
std::string hexColor(const Rgb& color);

struct ThemeStyle {
  std::optional<Rgb> text, background;
  bool bold = false, italic = false;
};

// In 24 bits, or the nearest of the 256 colours that every terminal has.
std::string styleSequence(const ThemeStyle& style, bool trueColor);
int nearestOf256(const Rgb& color);

}  // namespace tarv::terminal
