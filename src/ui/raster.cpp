/*
 * Paints rounded boxes, glyphs, lines and images into a buffer of 32-bit pixels whose colours are
 * already multiplied by their alpha. Each drawing function first cuts its target box to the clip
 * and then touches pixels only inside it, so the row loops need no further bounds checks. Boxes
 * and images split each row in three: a middle run that RoundRect::solid() finds fully covered is
 * painted in bulk, and the pixels on either side are weighed one by one with coverage(). Lines
 * first collect their coverage in a StrokeMask, which is then painted in one go.
 */
#include "src/ui/raster.h"

namespace tarv::ui {

namespace {

// Both channels of a pair at once: x * a / 255, rounded.
std::uint32_t scaled(std::uint32_t color, std::uint32_t a) {
  // Alpha and green are kept apart from red and blue, which leaves each channel 16 bits for its
  // product. Adding the product's upper byte and 128, then dropping the low byte, divides by 255:
  // 200 * 128 = 25600, plus 100 and 128, gives 100. The largest, 255 * 255, reaches 65407 and does
  // not spill into its neighbour.
  std::uint32_t odd = (color >> 8 & 0xFF00FF) * a, even = (color & 0xFF00FF) * a;
  odd = (odd + (odd >> 8 & 0xFF00FF) + 0x800080) & 0xFF00FF00;
  even = (even + (even >> 8 & 0xFF00FF) + 0x800080) >> 8 & 0xFF00FF;
  return odd | even;
}

void blend(std::uint32_t& pixel, std::uint32_t color) {
  const std::uint32_t alpha = color >> 24;
  if (alpha == 255) {
    pixel = color;
  } else if (alpha > 0) {
    // No channel overflows as long as the colour is premultiplied: with an alpha of 128 it adds at
    // most 128 to the at most 127 that remain.
    pixel = color + scaled(pixel, 255 - alpha);
  }
}

void blend(std::uint32_t& pixel, std::uint32_t color, float coverage) {
  if (coverage >= 1) return blend(pixel, color);
  if (coverage > 0) blend(pixel, scaled(color, static_cast<std::uint32_t>(coverage * 255 + 0.5F)));
}

// Large surfaces go through here; also compiled for processors that do eight pixels at once.
__attribute__((target_clones("avx2", "default"))) void blend_row(std::uint32_t* row, int count,
                                                                 std::uint32_t color) {
  const std::uint32_t rest = 255 - (color >> 24);
  for (int i = 0; i < count; i++) row[i] = color + scaled(row[i], rest);
}

// `part` of 256 of the second colour.
std::uint32_t mixed(std::uint32_t a, std::uint32_t b, std::uint32_t part) {
  // The weights add up to 256, so a channel needs at most 255 * 256, which fits 16 bits, and two
  // equal colours come back unchanged. The result is cut, not rounded: halfway between 0 and 255
  // is 127.
  const std::uint32_t even = ((a & 0xFF00FF) * (256 - part) + (b & 0xFF00FF) * part) >> 8 & 0xFF00FF;
  const std::uint32_t odd = ((a >> 8 & 0xFF00FF) * (256 - part) + (b >> 8 & 0xFF00FF) * part) & 0xFF00FF00;
  return even | odd;
}

__attribute__((target_clones("avx2", "default"))) void mix_rows(std::uint32_t* out, const std::uint32_t* a,
                                                                const std::uint32_t* b, int count,
                                                                std::uint32_t part) {
  for (int i = 0; i < count; i++) out[i] = mixed(a[i], b[i], part);
}

// Solid and see-through pixels alike, without a branch.
__attribute__((target_clones("avx2", "default"))) void blend_pixels(std::uint32_t* row,
                                                                    const std::uint32_t* source, int count) {
  // An alpha of 255 scales the old pixel to nothing; a source of 0 scales it by 255, which gives
  // it back unchanged.
  for (int i = 0; i < count; i++) row[i] = source[i] + scaled(row[i], 255 - (source[i] >> 24));
}

std::uint32_t between(std::uint32_t a, std::uint32_t b, float t) {
  const auto part = static_cast<std::uint32_t>(std::clamp(t, 0.0F, 1.0F) * 255 + 0.5F);
  // Both colours are premultiplied, so a fade to a transparent one does not pull in a hue that
  // nobody sees.
  return scaled(a, 255 - part) + scaled(b, part);
}

}  // namespace

std::uint32_t premultiplied(std::uint32_t argb) {
  const std::uint32_t alpha = argb >> 24;
  // Alpha is set to 255 first, so that scaling turns it back into itself: 0x80FF0000 becomes
  // 0x80800000.
  return alpha == 255 ? argb : scaled(argb | 0xFF000000, alpha);
}

RoundRect::RoundRect(Rect rect, std::array<float, 4> radius) : rect_(rect), radius_(radius), set_(true) {
  const float most = std::min(rect.width, rect.height) / 2;
  // No corner may reach past the middle: 40 by 20 with a radius of 16 gets 10. The radii go
  // clockwise from the top left.
  for (float& r : radius_) r = std::min(r, most);
}

std::pair<int, int> RoundRect::solid(int y) const {
  const float top = static_cast<float>(y) - rect_.y, bottom = rect_.bottom() - static_cast<float>(y) - 1;
  // A row that the shape covers only in part has no solid run at all.
  if (top < 0 || bottom < 0) return {0, 0};
  // How far a corner cuts into this row, measured at the row's edge nearer to the outside, plus
  // one pixel to spare. With a radius of 10 and 4 above the row, the arc starts 10 - sqrt(100 -
  // 36) = 2 in, so the inset is 3.
  const auto inset = [&](float upper, float lower) {
    const float r = top < upper ? upper : bottom < lower ? lower : 0;
    if (r == 0) return 0.0F;
    const float down = r - std::min(top, bottom);
    return r - std::sqrt(std::max(0.0F, r * r - down * down)) + 1;
  };
  return {static_cast<int>(std::ceil(rect_.x + inset(radius_[0], radius_[3]))),
          static_cast<int>(std::floor(rect_.right() - inset(radius_[1], radius_[2])))};
}

float RoundRect::coverage(int px, int py) const {
  const float x = static_cast<float>(px) + 0.5F, y = static_cast<float>(py) + 0.5F;
  const float left = x - rect_.x, right = rect_.right() - x, top = y - rect_.y, bottom = rect_.bottom() - y;
  const bool on_left = left < right, on_top = top < bottom;
  const float r = radius_[on_top ? (on_left ? 0 : 1) : (on_left ? 3 : 2)];
  const float dx = std::min(left, right), dy = std::min(top, bottom);
  if (r > 0 && dx < r && dy < r) {
    // The distance to the arc serves as coverage: a pixel whose middle lies on the arc gets one
    // half, half a pixel further in it gets all and half a pixel out nothing. The squared test
    // settles that last case without a root.
    const float square = (r - dx) * (r - dx) + (r - dy) * (r - dy);
    if (square >= (r + 0.5F) * (r + 0.5F)) return 0;
    return std::clamp(r - std::sqrt(square) + 0.5F, 0.0F, 1.0F);
  }
  // Thin shapes between two pixels cover a part of each.
  const auto along = [](float start, float end, int p) {
    // The length shared by the shape and the pixel: from 10.25 to 10.5 covers a quarter of pixel
    // 10.
    return std::clamp(std::min(end, static_cast<float>(p + 1)) - std::max(start, static_cast<float>(p)), 0.0F,
                      1.0F);
  };
  return along(rect_.x, rect_.right(), px) * along(rect_.y, rect_.bottom(), py);
}

namespace {

// Where a row of `shape` is covered whole, inside `box` and the clip's own corners.
std::pair<int, int> solid_part(const RoundRect& shape, const RasterClip& clip, const PixelRect& box, int y) {
  auto [left, right] = shape.solid(y);
  if (clip.round.is_set()) {
    const auto [a, z] = clip.round.solid(y);
    left = std::max(left, a);
    right = std::min(right, z);
  }
  // Keeps box.left <= left <= right <= box.right even when the run is empty or lies outside, so
  // that the callers' three loops visit each pixel of the row once.
  left = std::clamp(left, box.left, box.right);
  return {left, std::clamp(right, left, box.right)};
}

}  // namespace

void fill_quad(Pixels to, const RasterClip& clip, Rect rect, const Quad& quad) {
  const PixelRect box = clip.box.intersection(
      {static_cast<int>(std::floor(rect.x)), static_cast<int>(std::floor(rect.y)),
       static_cast<int>(std::ceil(rect.right())), static_cast<int>(std::ceil(rect.bottom()))});
  if (box.is_empty()) return;
  const std::uint32_t from = premultiplied(quad.from), last = premultiplied(quad.to),
                      edge = premultiplied(quad.border_color);
  const bool gradient = from != last, bordered = edge != 0 && quad.border != Edges{};
  const RoundRect outer(rect, quad.radius);
  const Edges& b = quad.border;
  const std::array<float, 4>& r = quad.radius;
  // The border is what lies between two shapes. Each inner radius loses the wider of the two sides
  // that meet there: 8 with 2 at the left and 3 at the top leaves 5.
  const RoundRect inner =
      bordered ? RoundRect({rect.x + b.left, rect.y + b.top, std::max(0.0F, rect.width - b.left - b.right),
                            std::max(0.0F, rect.height - b.top - b.bottom)},
                           {std::max(0.0F, r[0] - std::max(b.left, b.top)),
                            std::max(0.0F, r[1] - std::max(b.right, b.top)),
                            std::max(0.0F, r[2] - std::max(b.right, b.bottom)),
                            std::max(0.0F, r[3] - std::max(b.left, b.bottom))})
               : outer;
  const float span = std::max(0.001F, quad.end - quad.start);
  const auto color_at = [&](int x, int y) {
    if (!gradient) return from;
    // Taken at the pixel's middle as a part of the whole box, then stretched to the gradient's own
    // stretch: with a start of 0.25 and an end of 0.75, 0.5 stays 0.5 and all below 0.25 has the
    // first colour.
    const float t = quad.downward ? (static_cast<float>(y) + 0.5F - rect.y) / rect.height
                                  : (static_cast<float>(x) + 0.5F - rect.x) / rect.width;
    return between(from, last, (t - quad.start) / span);
  };
  for (int y = box.top; y < box.bottom; y++) {
    std::uint32_t* row = to.data + static_cast<std::ptrdiff_t>(y) * to.width;
    // Found from the inner shape, so that border pixels fall to the slow loops.
    const auto [left, right] = solid_part(inner, clip, box, y);
    const auto slow = [&](int begin, int end) {
      for (int x = begin; x < end; x++) {
        float outside = outer.coverage(x, y);
        if (outside <= 0) continue;
        if (clip.round.is_set()) outside *= clip.round.coverage(x, y);
        if (!bordered) {
          blend(row[x], color_at(x, y), outside);
          continue;
        }
        const float inside = inner.coverage(x, y);
        // The fill goes under the border too, so it shows through a border that is not opaque. A
        // pixel half inside the inner shape gets the edge colour at half strength.
        blend(row[x], color_at(x, y), outside);
        blend(row[x], edge, outside * (1 - inside));
      }
    };
    slow(box.left, left);
    // Only a sideways gradient changes within a row; otherwise one colour serves the whole run,
    // and an entirely transparent one is skipped.
    if (gradient && !quad.downward) {
      for (int x = left; x < right; x++) blend(row[x], color_at(x, y));
    } else if (const std::uint32_t color = color_at(left, y); color >> 24 == 255) {
      std::fill(row + left, row + right, color);
    } else if (color != 0) {
      blend_row(row + left, right - left, color);
    }
    slow(right, box.right);
  }
}

void draw_bitmap(Pixels to, const RasterClip& clip, const Bitmap& bitmap, int x, int y, std::uint32_t color) {
  const PixelRect box = clip.box.intersection({x, y, x + bitmap.width, y + bitmap.height});
  const std::uint32_t ink = premultiplied(color), opacity = color >> 24;
  const bool round = clip.round.is_set();
  for (int py = box.top; py < box.bottom; py++) {
    std::uint32_t* row = to.data + static_cast<std::ptrdiff_t>(py) * to.width;
    // Lets the bitmap be indexed by the target's x: for one 8 wide that is placed at 10, its row 2
    // has a start of 6, and 6 + 10 = 16 is that row's first pixel.
    const std::ptrdiff_t start = static_cast<std::ptrdiff_t>(py - y) * bitmap.width - x;
    const auto put = [&](int px, std::uint32_t source) {
      blend(row[px], source, round ? clip.round.coverage(px, py) : 1);
    };
    if (!bitmap.colors.empty()) {
      for (int px = box.left; px < box.right; px++)
        put(px, scaled(bitmap.colors.data()[start + px], opacity));
      continue;
    }
    const std::uint8_t* mask = bitmap.alpha.data() + start;
    for (int px = box.left; px < box.right; px++) {
      if (mask[px] == 0) continue;
      const std::uint32_t source = scaled(ink, mask[px]);
      if (round) {
        put(px, source);
      } else {
        row[px] = source + scaled(row[px], 255 - (source >> 24));
      }
    }
  }
}

namespace {

// How much of each pixel of a box a line's strokes cover.
class StrokeMask {
 public:
  StrokeMask(const PixelRect& box, float width)
      : box_(box),
        radius_(std::max(width, 1.0F) / 2),
        strength_(std::min(width, 1.0F)),  // a hairline is faint, not narrower
        columns_(box.right - box.left),
        cover_(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(box.bottom - box.top)),
        rows_(static_cast<std::size_t>(box.bottom - box.top), {box.right, box.left}) {}

  static PixelRect around(Point a, Point b, float width) {
    const float reach = std::max(width, 1.0F) / 2 + 1;
    return {static_cast<int>(std::floor(std::min(a.x, b.x) - reach)),
            static_cast<int>(std::floor(std::min(a.y, b.y) - reach)),
            static_cast<int>(std::ceil(std::max(a.x, b.x) + reach)),
            static_cast<int>(std::ceil(std::max(a.y, b.y) + reach))};
  }

  void add(Point a, Point b) {
    const PixelRect near = box_.intersection(around(a, b, radius_ * 2));
    const float dx = b.x - a.x, dy = b.y - a.y, square = dx * dx + dy * dy;
    // Of a slanting line's box each row holds but a short part.
    const bool slants = std::abs(dy) > 0.01F;
    // Half the width that the stroke, with a margin of one pixel, takes up in a row: a radius of 1
    // with a slope of 3 across and 4 down gives 2 * 5 / 4 = 2.5.
    const float half = slants ? (radius_ + 1) * std::sqrt(square) / std::abs(dy) : 0;
    for (int y = near.top; y < near.bottom; y++) {
      const float py = static_cast<float>(y) + 0.5F - a.y;
      int left = near.left, right = near.right;
      if (slants) {
        const float middle = a.x + py * dx / dy;
        // Clamped while still a float, as a nearly level line gives values too large for an int.
        left = static_cast<int>(
            std::clamp(std::floor(middle - half), static_cast<float>(left), static_cast<float>(right)));
        right = static_cast<int>(
            std::clamp(std::ceil(middle + half), static_cast<float>(left), static_cast<float>(right)));
      }
      if (left >= right) continue;
      auto& [first, last] = rows_[static_cast<std::size_t>(y - box_.top)];
      first = std::min(first, left);
      last = std::max(last, right);
      std::uint8_t* row = row_at(y);
      for (int x = left; x < right; x++) {
        const float px = static_cast<float>(x) + 0.5F - a.x;
        // The nearest point of the segment, as a part of its length. Held to 0 to 1 it makes round
        // ends, and a segment without length becomes a dot.
        const float along = square > 0 ? std::clamp((px * dx + py * dy) / square, 0.0F, 1.0F) : 0;
        const float ox = px - along * dx, oy = py - along * dy, distance = ox * ox + oy * oy;
        if (distance >= (radius_ + 0.5F) * (radius_ + 0.5F)) continue;
        const float part = std::min(radius_ + 0.5F - std::sqrt(distance), 1.0F) * strength_;
        // The larger value wins instead of a sum, so the joint of two segments is no darker than
        // the rest.
        row[x] = std::max(row[x], static_cast<std::uint8_t>(part * 255 + 0.5F));
      }
    }
  }

  void paint(Pixels to, std::uint32_t ink) {
    for (int y = box_.top; y < box_.bottom; y++) {
      const auto [first, last] = rows_[static_cast<std::size_t>(y - box_.top)];
      std::uint32_t* row = to.data + static_cast<std::ptrdiff_t>(y) * to.width;
      const std::uint8_t* mask = row_at(y);
      for (int x = first; x < last; x++) {
        if (mask[x] > 0) blend(row[x], scaled(ink, mask[x]));
      }
    }
  }

 private:
  std::uint8_t* row_at(int y) {
    return cover_.data() + static_cast<std::ptrdiff_t>(y - box_.top) * columns_ - box_.left;
  }

  PixelRect box_;
  float radius_, strength_;
  int columns_;
  std::vector<std::uint8_t> cover_;
  // Each starts as right and left swapped, an empty range that paint() skips until add() widens
  // it.
  std::vector<std::pair<int, int>> rows_;  // what was touched of each
};

}  // namespace

void draw_strokes(Pixels to, const PixelRect& clip, const std::vector<std::vector<Point>>& lines, bool closed,
                  float width, std::uint32_t color) {
  const auto each_part = [&](const auto& call) {
    for (const std::vector<Point>& points : lines) {
      // A lone point is joined to itself and so leaves a dot; a closed line is joined from its
      // last point to its first.
      if (points.size() == 1 || (closed && !points.empty())) call(points.back(), points.front());
      for (std::size_t i = 1; i < points.size(); i++) call(points[i - 1], points[i]);
    }
  };
  // Starts inside out, so that the first part sets it. The parts are gone through twice: once to
  // size the mask, once to fill it.
  PixelRect box{clip.right, clip.bottom, clip.left, clip.top};
  each_part([&](Point a, Point b) {
    const PixelRect near = clip.intersection(StrokeMask::around(a, b, width));
    if (near.is_empty()) return;
    box = {std::min(box.left, near.left), std::min(box.top, near.top), std::max(box.right, near.right),
           std::max(box.bottom, near.bottom)};
  });
  if (box.is_empty()) return;
  StrokeMask mask(box, width);
  each_part([&](Point a, Point b) { mask.add(a, b); });
  mask.paint(to, premultiplied(color));
}

namespace {

// `source` counts from the target's left end, as the row does.
void draw_row(Pixels to, const RasterClip& clip, const PixelRect& box, int y, const std::uint32_t* source,
              float opacity, const RoundRect& shape) {
  std::uint32_t* row = to.data + static_cast<std::ptrdiff_t>(y) * to.width;
  const auto [left, right] = solid_part(shape, clip, box, y);
  const auto slow = [&](int begin, int end) {
    for (int x = begin; x < end; x++) {
      float cover = opacity * shape.coverage(x, y);
      if (clip.round.is_set()) cover *= clip.round.coverage(x, y);
      blend(row[x], source[x], cover);
    }
  };
  slow(box.left, left);
  if (opacity >= 1) {
    blend_pixels(row + left, source + left, right - left);
  } else {
    for (int x = left; x < right; x++) blend(row[x], source[x], opacity);
  }
  slow(right, box.right);
}

}  // namespace

void draw_image(Pixels to, const RasterClip& clip, const RenderImage& image, int x, int y, float opacity,
                const RoundRect& shape) {
  const PixelRect box = clip.box.intersection({x, y, x + image.width, y + image.height});
  for (int py = box.top; py < box.bottom; py++) {
    draw_row(to, clip, box, py, image.pixels.data() + static_cast<std::ptrdiff_t>(py - y) * image.width - x,
             opacity, shape);
  }
}

// Each row is mixed of two rows of the image, then stretched.
void draw_scaled(Pixels to, const RasterClip& clip, const RenderImage& image, const PixelRect& place,
                 float opacity, const RoundRect& shape) {
  const PixelRect box = clip.box.intersection(place);
  if (box.is_empty() || image.pixels.empty()) return;
  struct Sample {
    std::int32_t at, next;
    std::uint32_t part;
  };
  // The middle of a pixel lies between the middles of two pixels of the image.
  const auto sample = [](int pixel, int pixels, int size) {
    // Fixed point with 8 bits of fraction. For 2 image pixels on 4, pixel 0 gives -64, left of the
    // first middle, so it takes image pixel 0 alone; pixel 1 gives 64, a quarter of the way from
    // image pixel 0 to 1.
    const std::int64_t middle = (std::int64_t{2 * pixel + 1} * size * 256 / pixels - 256) / 2;
    const auto at = static_cast<std::int32_t>(std::clamp<std::int64_t>(middle >> 8, 0, size - 1));
    return Sample{at, std::min(at + 1, size - 1), middle < 0 ? 0 : static_cast<std::uint32_t>(middle & 255)};
  };
  std::vector<Sample> columns;
  for (int px = box.left; px < box.right; px++)
    columns.push_back(sample(px - place.left, place.right - place.left, image.width));
  std::vector<std::uint32_t> mix(static_cast<std::size_t>(image.width)), row(columns.size());
  // The samples ascend, so the first and last tell which image columns are needed; only those are
  // mixed.
  const int first = columns.front().at, count = columns.back().next + 1 - first;
  for (int py = box.top; py < box.bottom; py++) {
    const auto [upper, lower, part] = sample(py - place.top, place.bottom - place.top, image.height);
    const std::uint32_t* source = image.pixels.data() + first;
    mix_rows(mix.data() + first, source + static_cast<std::ptrdiff_t>(upper) * image.width,
             source + static_cast<std::ptrdiff_t>(lower) * image.width, count, part);
    for (std::size_t i = 0; i < columns.size(); i++)
      row[i] = mixed(mix[static_cast<std::size_t>(columns[i].at)],
                     mix[static_cast<std::size_t>(columns[i].next)], columns[i].part);
    // Moved back by box.left, since draw_row() indexes its source by the target's x.
    draw_row(to, clip, box, py, row.data() - box.left, opacity, shape);
  }
}

}  // namespace tarv::ui
