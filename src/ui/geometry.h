// Points, rectangles and colours of the desktop, in logical pixels.
#pragma once

#include <cmath>

#include "native/std.h"

namespace tarv::ui {

struct Point {
  float x = 0, y = 0;
  bool operator==(const Point&) const = default;
  Point operator+(Point o) const { return {x + o.x, y + o.y}; }
  Point operator-(Point o) const { return {x - o.x, y - o.y}; }
};

struct Size {
  float width = 0, height = 0;
  bool operator==(const Size&) const = default;
};

// A half-open area: its left and top edges belong to it, its right and bottom edges don't. The
// tests below keep to that, so a point on the border of two rectangles side by side lies in one of
// them.
struct Rect {
  float x = 0, y = 0, width = 0, height = 0;
  bool operator==(const Rect&) const = default;
  float right() const { return x + width; }
  float bottom() const { return y + height; }
  Point origin() const { return {x, y}; }
  Point center() const { return {x + width / 2, y + height / 2}; }
  bool is_empty() const { return width <= 0 || height <= 0; }
  bool contains(Point p) const { return p.x >= x && p.y >= y && p.x < right() && p.y < bottom(); }
  // Strict on both axes, so rectangles that merely touch do not intersect: one that ends at x 10
  // and one that starts there give false.
  bool intersects(const Rect& o) const {
    return x < o.right() && o.x < right() && y < o.bottom() && o.y < bottom();
  }
  Rect moved(Point by) const { return {x + by.x, y + by.y, width, height}; }
  // Rectangles that lie apart give a size of 0, never a negative one: x from 0 to 10 against 20 to
  // 25 gives left 20 and a width of max(0, 10 - 20) = 0, which is_empty() reports.
  Rect intersection(const Rect& o) const {
    const float left = std::max(x, o.x), top = std::max(y, o.y);
    return {left, top, std::max(0.0F, std::min(right(), o.right()) - left),
            std::max(0.0F, std::min(bottom(), o.bottom()) - top)};
  }
  // An empty side is passed over. Otherwise a default rectangle would pull the result to the point
  // 0, 0.
  Rect united(const Rect& o) const {
    if (is_empty()) return o;
    if (o.is_empty()) return *this;
    const float left = std::min(x, o.x), top = std::min(y, o.y);
    return {left, top, std::max(right(), o.right()) - left, std::max(bottom(), o.bottom()) - top};
  }
};

struct Edges {
  float top = 0, right = 0, bottom = 0, left = 0;
  bool operator==(const Edges&) const = default;
};

// Hue, saturation, lightness and alpha, each from 0 to 1.
struct Color {
  float h = 0, s = 0, l = 0, a = 0;
  bool operator==(const Color&) const = default;
  Color with_alpha(float alpha) const { return {h, s, l, alpha}; }
};

Color rgb(std::uint32_t hex, float alpha = 1);
// 0xAARRGGBB, not premultiplied.
std::uint32_t to_argb(Color color, float opacity = 1);

}  // namespace tarv::ui
