#include "src/ui/resize.h"

#include <gtest/gtest.h>

namespace tarv::ui {
namespace {

TEST(Resize, KeepsPlainColoursAndNeverShinesBeyondTheAlpha) {
  RenderImage image{8, 6, std::vector<std::uint32_t>(48, 0x80402010)};
  for (const Filter filter : {Filter::box, Filter::catmull_rom}) {
    for (const PixelSize size : {PixelSize{3, 2}, {8, 6}, {1, 1}, {21, 40}}) {
      const RenderImage out = resized(image, size.width, size.height, filter);
      EXPECT_EQ(out.pixels,
                std::vector<std::uint32_t>(static_cast<std::size_t>(size.width * size.height), 0x80402010));
    }
  }
  // A hard edge overshoots: premultiplied colours must stay below their alpha.
  for (std::size_t i = 0; i < 48; i++) image.pixels[i] = i % 8 < 4 ? 0xFFFFFFFF : 0;
  for (const std::uint32_t pixel : resized(image, 31, 23).pixels) {
    EXPECT_LE(pixel & 0xFF, pixel >> 24);
    EXPECT_EQ(pixel & 0xFF, pixel >> 8 & 0xFF);
  }
}

TEST(Resize, ABoxAveragesWhatEachPixelCovers) {
  const RenderImage image{4, 1, {0xFF000000, 0xFF000064, 0xFF0000C8, 0xFF000000}};
  EXPECT_EQ(resized(image, 2, 1, Filter::box).pixels, (std::vector<std::uint32_t>{0xFF000032, 0xFF000064}));
}

TEST(Resize, APictureFitsItsBox) {
  const struct {
    PixelSize image;
    Size box;
    Fit fit;
    PixelSize expected;
  } cases[] = {{{100, 50}, {1120, 520}, Fit::contain, {1040, 520}},
               {{3000, 3000}, {1120, 520}, Fit::contain, {520, 520}},
               {{3000, 3000}, {1120, 520}, Fit::cover, {1120, 1120}},
               {{3000, 2}, {100, 100}, Fit::contain, {100, 1}},
               {{3000, 2}, {40, 30}, Fit::fill, {40, 30}}};
  for (const auto& c : cases) EXPECT_EQ(fitted(c.image, c.box, c.fit), c.expected);
}

}  // namespace
}  // namespace tarv::ui
