// Paints rectangles, masks and pictures into memory: premultiplied 0xAARRGGBB, in device pixels.
#pragma once

#include "src/ui/scene.h"

namespace tarv::ui {

struct Pixels {
  std::uint32_t* data = nullptr;
  int width = 0, height = 0;
};

struct PixelRect {
  int left = 0, top = 0, right = 0, bottom = 0;
  bool is_empty() const { return left >= right || top >= bottom; }
  PixelRect intersection(const PixelRect& o) const {
    return {std::max(left, o.left), std::max(top, o.top), std::min(right, o.right),
            std::min(bottom, o.bottom)};
  }
};

// A rectangle with round corners, and how much of each pixel it covers.
class RoundRect {
 public:
  RoundRect() = default;
  RoundRect(Rect rect, std::array<float, 4> radius);
  bool is_set() const { return set_; }
  // The part of a row that is covered fully; the pixels around it need coverage().
  std::pair<int, int> solid(int y) const;
  float coverage(int x, int y) const;
  const Rect& rect() const { return rect_; }

 private:
  Rect rect_;
  std::array<float, 4> radius_{};
  bool set_ = false;
};

// Where painting may go: a box, and round corners within it.
struct RasterClip {
  PixelRect box;
  RoundRect round;
};

std::uint32_t premultiplied(std::uint32_t argb);

void fill_quad(Pixels to, const RasterClip& clip, Rect rect, const Quad& quad);

// A picture or, with one byte a pixel, a shape to fill with a colour.
struct Bitmap {
  int width = 0, height = 0;
  std::vector<std::uint8_t> alpha;
  std::vector<std::uint32_t> colors;
};
void draw_bitmap(Pixels to, const RasterClip& clip, const Bitmap& bitmap, int x, int y, std::uint32_t color);
// Only what lies in `shape` shows.
// Lines with round ends and corners, in one colour: where they cross they are no darker.
void draw_strokes(Pixels to, const PixelRect& clip, const std::vector<std::vector<Point>>& lines, bool closed,
                  float width, std::uint32_t color);

void draw_image(Pixels to, const RasterClip& clip, const RenderImage& image, int x, int y, float opacity,
                const RoundRect& shape);
// The image in the size of the place, without a copy of it: for pictures that change with every frame. Below
// half of its own size pixels would be left out.
void draw_scaled(Pixels to, const RasterClip& clip, const RenderImage& image, const PixelRect& place,
                 float opacity, const RoundRect& shape);

}  // namespace tarv::ui
