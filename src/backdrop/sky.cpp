/*
 * Computes a rolling landscape and paints it into images. wave() shifts a point, landscape() gives
 * the shade and cover there, and paint_pixel() makes a colour of them. sky_image() paints a
 * picture when it is first asked for and keeps it until the program ends, and prewarm_sky() asks
 * for most of them early. The letters use the same two functions, so text and image show one
 * shape.
 */
#include "src/backdrop/sky.h"

#include <cmath>

namespace tarv::backdrop {
namespace {

constexpr int width = 560, height = 280;

// Smoothly from 0 to 1.
float ramp(float t) {
  t = std::clamp(t, 0.0F, 1.0F);
  return t * t * (3 - 2 * t);
}

struct Stop {
  float red, green, blue;
};
constexpr Stop stops[] = {{30, 63, 216}, {246, 248, 255}, {165, 216, 255}, {56, 189, 248}};

std::uint32_t paint_pixel(int column, int row, float angle, bool dark) {
  // Column 0 becomes -1 and column 559 becomes 1; row 279 becomes 1.
  const float x = static_cast<float>(column) / 279.5F - 1, y = static_cast<float>(row) / 279;
  const auto [shade, cover] = landscape(x, wave(x, y, angle));

  const float t = 3 * ramp((shade - 0.3F) / 0.7F);
  // With t at its full 3 the cap leaves k at 2, so that stops[k + 1] exists. Shade 0.65 gives t =
  // 1.5: halfway between the second and third colours.
  const int k = std::min(static_cast<int>(t), 2);
  const float w = t - static_cast<float>(k);
  const auto i = static_cast<std::uint32_t>(column), j = static_cast<std::uint32_t>(row);
  // Shifts a pixel by up to 4.5 levels, the same in all channels, which breaks up visible bands.
  // It depends on the position alone, so it doesn't flicker between phases.
  const float dither = (static_cast<float>((137 * i + (53 * i + 379) * j) % 97) / 97 - 0.5F) * 9;
  const float checker = (i + j) % 2 == 1 ? 0.82F : 1;
  const auto alpha =
      static_cast<std::uint32_t>(std::clamp(cover * checker * (dark ? 219 : 126), 0.0F, 255.0F));
  const auto channel = [&](float Stop::*part) {
    const float value = stops[k].*part + (stops[k + 1].*part - stops[k].*part) * w + dither;
    // Channels are stored already multiplied by alpha. The clamp comes first, as the dither can
    // push a value below 0 or above 255.
    return static_cast<std::uint32_t>(std::clamp(value, 0.0F, 255.0F)) * alpha / 255;
  };
  return alpha << 24 | channel(&Stop::red) << 16 | channel(&Stop::green) << 8 | channel(&Stop::blue);
}

ui::Picture paint_sky(int phase, bool dark) {
  const float angle = static_cast<float>(phase) * 6.2831855F / sky_phases;
  auto image = std::make_shared<ui::RenderImage>();
  image->width = width;
  image->height = height;
  image->pixels.resize(static_cast<std::size_t>(width) * height);
  for (int row = 0; row < height; ++row) {
    for (int column = 0; column < width; ++column) {
      image->pixels[static_cast<std::size_t>(row) * width + column] = paint_pixel(column, row, angle, dark);
    }
  }
  return image;
}

}  // namespace

Shade landscape(float x, float y) {
  // The hill is an ellipse around (0, 1.2), twice as wide as high. Its top touches y = 0 in the
  // middle, where depth is 0; at the upper corners depth is about -0.1.
  const float depth = 1.2F - std::sqrt(x / 2 * (x / 2) + (1.2F - y) * (1.2F - y));  // within the hill
  const float side = std::abs(x);
  const float shade = 0.24F + 0.38F * ramp((0.42F - depth) / 0.52F) +
                      0.44F * ramp((0.54F - y) / 0.42F) * ramp((side - 0.12F) / 0.83F);
  // Full down to a depth of 0.21 and gone at 0.81, and gone at the bottom edge in any case. The
  // last factor takes up to 32% off the lower sides.
  const float cover = ramp((1 - y) / 0.19F) * ramp((0.81F - depth) / 0.6F) *
                      (1 - 0.32F * ramp(y / 0.48F) * ramp((side - 0.65F) / 0.35F));
  return {shade, cover};
}

// The ground stays still.
float wave(float x, float y, float angle) {
  // The angle enters both sines in whole multiples, so a full turn ends where it began and the
  // cycle has no seam.
  const float a = 4.5F * x - angle;
  return y + (0.083F * std::sin(a) + 0.022F * std::sin(2 * a + 4 * y)) * ramp((0.87F - y) / 0.32F);
}

const ui::Picture& sky_image(int phase, bool dark) {
  struct Slot {
    std::once_flag painted;
    ui::Picture picture;
  };
  static std::array<Slot, sky_phases * 2> slots;
  // Phase 13 in dark mode wraps to 1 and takes slot 3. The cross-fade relies on the wrap when it
  // asks for phase 12.
  Slot& slot = slots[static_cast<std::size_t>(phase % sky_phases * 2 + dark)];
  // A thread that asks while another one paints the same slot waits for it. The slots are static,
  // so the returned reference stays valid.
  std::call_once(slot.painted, [&] { slot.picture = paint_sky(phase % sky_phases, dark); });
  return slot.picture;
}

void prewarm_sky(int phase, bool dark) {
  static std::once_flag started[2];
  std::call_once(started[dark], [&] {
    // Ten phases, from phase + 2 round to phase + 11. Later calls for the same mode do nothing,
    // whatever their phase.
    for (int next = 2; next < sky_phases; ++next) sky_image(phase + next, dark);
  });
}

}  // namespace tarv::backdrop
