// Draws what moves with a character's body. Places are px from where its feet stand, up is negative.
#pragma once

#include "src/ui/painter.h"

namespace tarv::character {

using ui::Color;
using ui::Point;
using ui::rgb;

enum class Eyes : std::uint8_t { open, closed, happy, down };

// How the body stands at one moment.
struct Pose {
  float lift = 0;             // px above the ground
  float stretch = 1;          // of its height; it keeps its volume
  float lean = 0;             // to the right, in radians
  float left = 1, right = 1;  // arms, in radians: 1 hangs, -1 is up
  Eyes eyes = Eyes::open;
  bool works = false;  // at a little computer
};

class Pen {
 public:
  Pen(ui::Painter& painter, const Pose& pose) : painter_(painter), pose_(pose) {}
  const Pose& pose() const { return pose_; }

  // A smooth closed shape through the points.
  void blob(const std::vector<Point>& points, Color color) { painter_.path({smooth(points, true)}, color); }
  // A closed shape with corners.
  void shape(const std::vector<Point>& points, Color color) { painter_.path({placed(points)}, color); }
  void oval(Point center, float rx, float ry, Color color) { painter_.path({ring(center, rx, ry)}, color); }
  void outline(Point center, float rx, float ry, Color color, float width) {
    painter_.path({ring(center, rx, ry)}, color, width, true);
  }
  // A smooth line through the points.
  void line(const std::vector<Point>& points, Color color, float width) {
    painter_.path({smooth(points, false)}, color, width);
  }

 private:
  Point placed(Point p) const;
  std::vector<Point> placed(std::vector<Point> points) const;
  std::vector<Point> smooth(const std::vector<Point>& points, bool closed) const;
  std::vector<Point> ring(Point center, float rx, float ry) const;

  ui::Painter& painter_;
  Pose pose_;
};

void draw_body(Pen& pen, Color fur);

struct Accessory {
  std::string_view name;
  void (*draw)(Pen&);
};
std::span<const Accessory> accessories();

}  // namespace tarv::character
