/*
 * Compares a few painted pixels with fixed colours, so a change to the landscape's formulas, the
 * colour stops or the dither shows up here.
 */
#include "src/backdrop/sky.h"

#include <gtest/gtest.h>

namespace tarv::backdrop {
namespace {

// Red, green and blue as they were before alpha took its share, and alpha.
void expect_pixel(int column, int row, bool dark, std::array<int, 4> expected) {
  const std::uint32_t pixel = sky_image(0, dark)->pixels[static_cast<std::size_t>(row) * 560 + column];
  const int alpha = static_cast<int>(pixel >> 24);
  EXPECT_EQ(alpha, expected[3]);
  for (int i = 0; i < 3; ++i) {
    const int value = static_cast<int>(pixel >> (16 - 8 * i) & 0xff) * 255 / std::max(alpha, 1);
    // Multiplying by alpha rounds the channels down, and dividing magnifies the loss: at alpha 103
    // one level is worth 2, so 4 are allowed.
    EXPECT_NEAR(value, expected[i], 255 / std::max(alpha, 1) + 2) << "channel " << i;
  }
}

TEST(Sky, IsPaintedAsItShouldLook) {
  expect_pixel(130, 55, true, {185, 222, 252, 179});
  expect_pixel(338, 11, true, {146, 163, 239, 179});
  expect_pixel(130, 55, false, {185, 222, 252, 103});
  expect_pixel(0, 0, true, {51, 184, 243, 214});
  EXPECT_EQ(sky_image(0, true)->pixels.back(), 0u) << "the ground fades out";
  // Phase 12 wraps to 0 and has to give the very same picture, not a second copy.
  EXPECT_EQ(sky_image(12, true), sky_image(0, true));
}

}  // namespace
}  // namespace tarv::backdrop
