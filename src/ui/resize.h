// Pictures in another size.
#pragma once

#include "src/ui/scene.h"

namespace tarv::ui {

// Premultiplied 0xAARRGGBB, row after row.
struct PixelView {
  const std::uint32_t* data = nullptr;
  int width = 0, height = 0;
  PixelView(const std::uint32_t* pixels, int w, int h) : data(pixels), width(w), height(h) {}
  PixelView(const RenderImage& image)
      : PixelView(image.pixels.data(), image.width, image.height) {}  // NOLINT
};

// `box` averages what each new pixel covers: quick, for thumbnails. `catmull_rom` keeps edges sharp.
enum class Filter : std::uint8_t { box, catmull_rom };

RenderImage resized(PixelView image, int width, int height, Filter filter = Filter::catmull_rom);

// The size in which a picture shows in a box, in whole pixels.
struct PixelSize {
  int width = 0, height = 0;
  bool operator==(const PixelSize&) const = default;
};
PixelSize fitted(PixelSize image, Size box, Fit fit);

}  // namespace tarv::ui
