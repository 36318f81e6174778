/*
 * Turns the simple points of the drawings into dense outlines on the canvas. Curves and ovals are
 * first worked out for an upright body and only then placed, so the pose bends the finished
 * outline and everything drawn with one pen moves together.
 */
#include "assets/character/pen.h"

namespace tarv::character {

namespace {
constexpr Point ground{144, 245};
}

// The order matters: stretch, lean about the feet, then lift. Dividing x by the root of the
// stretch keeps width * width * height constant.
Point Pen::placed(Point p) const {
  p = {p.x / std::sqrt(pose_.stretch), p.y * pose_.stretch};
  const float c = std::cos(pose_.lean), s = std::sin(pose_.lean);
  return {ground.x + p.x * c - p.y * s, ground.y + p.x * s + p.y * c - pose_.lift};
}

std::vector<Point> Pen::placed(std::vector<Point> points) const {
  for (Point& p : points) p = placed(p);
  return points;
}

// A Catmull-Rom curve, which passes through the given points. Neighbours wrap around when closed;
// otherwise the end points stand in for missing ones.
std::vector<Point> Pen::smooth(const std::vector<Point>& points, bool closed) const {
  const auto count = static_cast<int>(points.size());
  const auto at = [&](int i) {
    return points[static_cast<std::size_t>(closed ? (i + count) % count : std::clamp(i, 0, count - 1))];
  };
  std::vector<Point> out;
  for (int i = 0; i < (closed ? count : count - 1); i++) {
    const Point a = at(i - 1), b = at(i), c = at(i + 1), d = at(i + 2);
    for (int step = 0; step < 10; step++) {
      const float t = static_cast<float>(step) / 10;
      const auto between = [&](float p, float q, float r, float s) {
        return q + t / 2 * (r - p + t * (2 * p - 5 * q + 4 * r - s + t * (3 * (q - r) + s - p)));
      };
      out.push_back({between(a.x, b.x, c.x, d.x), between(a.y, b.y, c.y, d.y)});
    }
  }
  // Steps stop at 0.9 of a piece, so an open line still lacks its end. It needs at least one
  // point.
  if (!closed) out.push_back(points.back());
  return placed(std::move(out));
}

std::vector<Point> Pen::ring(Point center, float rx, float ry) const {
  std::vector<Point> out;
  for (int i = 0; i < 48; i++) {
    const float turn = static_cast<float>(i) / 48 * 6.2831853F;
    out.push_back({center.x + rx * std::cos(turn), center.y + ry * std::sin(turn)});
  }
  return placed(std::move(out));
}

}  // namespace tarv::character
