#include "engine/terminal/themes/theme_style.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"

namespace tarv::terminal {
namespace {

int distance(const Rgb& a, const Rgb& b) {
  const int red = a.red - b.red, green = a.green - b.green, blue = a.blue - b.blue;
  return red * red + green * green + blue * blue;
}

std::string parameters(int kind, const Rgb& color, bool trueColor) {
  return trueColor ? fmt::format("{};2;{};{};{}", kind, color.red, color.green, color.blue)
                   : fmt::format("{};5;{}", kind, nearestOf256(color));
}

}  // namespace

std::optional<Rgba> parseHexColor(std::string_view text) {
  if (!text.starts_with('#') || !std::ranges::all_of(text.substr(1), text::isHexDigit)) return {};
  const auto digit = [&](std::size_t i) { return text::hexValue(text[i]); };
  const auto pair = [&](std::size_t i) { return static_cast<std::uint8_t>(digit(i) * 16 + digit(i + 1)); };
  const auto doubled = [&](std::size_t i) { return static_cast<std::uint8_t>(digit(i) * 17); };
  if (text.size() == 4) return Rgba{{doubled(1), doubled(2), doubled(3)}};
  if (text.size() != 7 && text.size() != 9) return {};
  return Rgba{{pair(1), pair(3), pair(5)}, text.size() == 9 ? pair(7) : std::uint8_t{255}};
}

std::string hexColor(const Rgb& color) {
  return fmt::format("#{:02x}{:02x}{:02x}", color.red, color.green, color.blue);
}

int nearestOf256(const Rgb& color) {
  // A cube of 6 x 6 x 6 colours from 16 on, then 24 greys.
  static constexpr std::uint8_t levels[] = {0, 95, 135, 175, 215, 255};
  const auto nearest = [](std::uint8_t channel) {
    return std::ranges::min_element(levels, {}, [&](int level) { return std::abs(level - channel); }) -
           levels;
  };
  const auto red = nearest(color.red), green = nearest(color.green), blue = nearest(color.blue);
  const int sum = color.red + color.green + color.blue;
  const int step = sum < 24 ? 0 : std::min((sum / 3 - 8) / 10, 23);
  const auto grey = static_cast<std::uint8_t>(8 + 10 * step);
  if (distance(color, {grey, grey, grey}) < distance(color, {levels[red], levels[green], levels[blue]}))
    return 232 + step;
  return static_cast<int>(16 + 36 * red + 6 * green + blue);
}

std::string styleSequence(const ThemeStyle& style, bool trueColor) {
  std::string list;
  const auto add = [&](std::string_view parameter) {
    if (!list.empty()) list += ';';
    list += parameter;
  };
  if (style.bold) add("1");
  if (style.italic) add("3");
  if (style.text) add(parameters(38, *style.text, trueColor));
  if (style.background) add(parameters(48, *style.background, trueColor));
  return "\x1b[" + list + "m";
}

}  // namespace tarv::terminal
