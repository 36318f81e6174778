// What a window shows: a flat list of shapes in painting order.
#pragma once

#include "src/ui/text_system.h"

namespace tarv::ui {

// Everything outside is left out; `round` within it has round corners.
struct Clip {
  Rect rect;
  Rect round;
  float radius = 0;
  bool operator==(const Clip&) const = default;
};

struct Quad {
  std::uint32_t from = 0, to = 0;  // 0xAARRGGBB
  float start = 0, end = 1;
  bool downward = false;
  std::uint32_t border_color = 0;
  Edges border;
  std::array<float, 4> radius{};
  bool operator==(const Quad&) const = default;
};

struct TextShape {
  Line line;
  Point baseline;
  std::uint32_t color = 0;
  std::vector<std::uint32_t> run_colors;  // what lies behind the last run has the colour above
  bool operator==(const TextShape&) const = default;
};

// A decoded picture: premultiplied 0xAARRGGBB.
struct RenderImage {
  int width = 0, height = 0;
  std::vector<std::uint32_t> pixels;
};

enum class Fit : std::uint8_t { contain, cover, fill };

struct ImageShape {
  std::shared_ptr<const RenderImage> image;
  Fit fit = Fit::contain;
  std::array<float, 4> radius{};
  float opacity = 1;
  bool operator==(const ImageShape&) const = default;
};

struct IconShape {
  std::string name;  // "icons/{name}.svg"
  std::uint32_t color = 0;
  float turn = 0;  // around its centre, 1 for a full turn
  bool operator==(const IconShape&) const = default;
};

struct PathShape {
  std::vector<std::vector<Point>> lines;
  std::uint32_t color = 0;
  float stroke = 0;  // 0: filled
  bool closed = false;
  bool operator==(const PathShape&) const = default;
};

struct Primitive {
  Rect bounds;
  std::uint32_t clip = 0;   // in Scene::clips
  std::uint32_t owner = 0;  // in Scene::owners: the id of the nearest element that has one
  std::variant<Quad, TextShape, ImageShape, IconShape, PathShape> shape;
};

struct Scene {
  Size size;
  std::vector<Primitive> primitives;
  std::vector<Clip> clips;
  std::vector<std::string> owners;

  void clear(Size new_size);
};

// The places where the two differ, as a few rectangles.
std::vector<Rect> damage(const Scene& before, const Scene& after);

}  // namespace tarv::ui
