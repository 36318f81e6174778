// How an element is laid out and painted.
#pragma once

#include "src/ui/geometry.h"

namespace tarv::ui {

// A length in pixels, in percent of the parent, or left to the layout.
struct Length {
  enum Unit : std::uint8_t { automatic, px, percent };
  float value = 0;
  Unit unit = automatic;
  constexpr Length() = default;
  constexpr Length(float pixels) : value(pixels), unit(px) {}  // NOLINT: lengths are written as numbers
  constexpr Length(float number, Unit kind) : value(number), unit(kind) {}
  bool operator==(const Length&) const = default;
  bool is_auto() const { return unit == automatic; }
  // In pixels, when the length is definite: percents need a definite `whole`.
  std::optional<float> resolve(float whole) const {
    if (unit == px) return value;
    if (unit == percent && std::isfinite(whole)) return value * whole / 100;
    return std::nullopt;
  }
};
constexpr Length percent(float number) {
  return {number, Length::percent};
}
constexpr Length auto_length;

// A colour, or a gradient.
struct Fill {
  Fill() = default;
  Fill(Color color) : from(color), to(color) {}  // NOLINT: a colour serves wherever a fill does
  Color from, to;
  float start = 0, end = 1;
  bool downward = false;  // a gradient runs to the right otherwise
  bool operator==(const Fill&) const = default;
  bool is_visible() const { return from.a > 0 || to.a > 0; }
};
Fill gradient_right(Color from, Color to, float start = 0, float end = 1);
Fill gradient_down(Color from, Color to, float start = 0, float end = 1);

enum class Direction : std::uint8_t { column, row };
enum class Align : std::uint8_t { inherit, start, center, end, stretch, baseline };
enum class Justify : std::uint8_t { start, center, end, between };
enum class Overflow : std::uint8_t { visible, clip, scroll };
enum class Cursor : std::uint8_t {
  inherit,
  arrow,
  pointer,
  text,
  cross,
  open_hand,
  closed_hand,
  column_resize
};

// The families by role; the text system knows their names.
enum class Family : std::uint8_t { sans, mono, script, serif, geometric, system };
// `reading`: to the side where its lines begin.
enum class TextAlign : std::uint8_t { left, center, right, reading };
enum class TextWrap : std::uint8_t { wrap, none, ellipsis };

struct Font {
  Family family = Family::sans;
  bool italic = false;
  std::uint16_t weight = 400;
  float size = 14;
  bool operator==(const Font&) const = default;
};

struct TextStyle {
  Font font;
  float line_height = 0;  // 0: 1.4 times the size
  Color color{0, 0, 0, 1};
  TextAlign align = TextAlign::left;
  TextWrap wrap = TextWrap::wrap;
  bool operator==(const TextStyle&) const = default;
  float row_height() const { return line_height > 0 ? line_height : std::round(font.size * 1.4F); }
};

// The parts of a text style that an element sets itself; children inherit them.
struct TextOverrides {
  enum Part : std::uint8_t {
    family = 1,
    italic = 2,
    weight = 4,
    size = 8,
    line_height = 16,
    color = 32,
    align = 64,
    wrap = 128
  };
  TextStyle values;
  std::uint8_t set = 0;
  bool operator==(const TextOverrides&) const = default;
  TextStyle applied_to(const TextStyle& inherited) const;
};

struct LayoutStyle {
  Direction direction = Direction::column;
  bool wrap = false;
  bool absolute = false;
  Align align = Align::stretch;
  Align align_self = Align::inherit;
  Justify justify = Justify::start;
  Overflow overflow_x = Overflow::visible, overflow_y = Overflow::visible;
  float gap = 0;
  float grow = 0, shrink = 1;
  Length basis, width, height, min_width, min_height, max_width, max_height;
  std::array<Length, 4> margin{Length(0), Length(0), Length(0), Length(0)};  // top, right, bottom, left
  std::array<Length, 4> inset;
  Edges padding, border;
  bool operator==(const LayoutStyle&) const = default;
  bool clips() const { return overflow_x != Overflow::visible || overflow_y != Overflow::visible; }
  bool scrolls() const { return overflow_x == Overflow::scroll || overflow_y == Overflow::scroll; }
};

struct PaintStyle {
  Fill fill;
  Color border_color;
  std::array<float, 4> radius{};  // top left, top right, bottom right, bottom left
  float opacity = 1;
  float turn = 0;  // icons only: around the centre, 1 for a full turn
  bool hidden = false;
  Cursor cursor = Cursor::inherit;
};

// What changes while the pointer is over the element, or over its hover group.
struct HoverStyle {
  std::optional<Fill> fill;
  std::optional<Color> color;
  std::optional<float> opacity;
  std::optional<bool> hidden;
};

}  // namespace tarv::ui
