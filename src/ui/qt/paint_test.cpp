/*
 * Paints scenes into off-screen Surfaces with Qt and compares the pixels, so no display or
 * reference picture is needed. TestApp builds a window from a page function, the window's scene is
 * handed to Surface::paint together with the rectangles to paint, and the tests read the result
 * through pixels(). A surface has to be resized before it is painted, and its pixels lie row by
 * row, so x, y is found at y * width + x.
 */
#include <gtest/gtest.h>

#include <random>

#include "src/ui/painter.h"
#include "src/ui/qt/test_session.h"
#include "src/ui/test_app.h"
#include "src/ui/widgets.h"

namespace tarv::ui {
namespace {

// Whatever changed, painting only the damage gives the picture that painting everything gives.
TEST(Paint, DamageIsAllThatDiffers) {
  TestApp test(make_qt_text());
  // The fixed seed makes each run go through the same pages. The generator is not reset between
  // draws, so each build of the page takes new numbers and differs from the one before.
  std::mt19937 random(5);
  const auto page = [&](Window& window) {
    Box root("root");
    root.fill(theme_of(window.app()).bg).padding(7.3F).gap(2.5F);
    for (std::size_t i = 0; i < 12; i++) {
      Box row(Id("row", i));
      row.row().gap(5).padding(3).corner_radius(6).margin_left(static_cast<float>(random() % 8 == 0) * 1.7F);
      if (random() % 5 == 0) row.fill(rgb(0x804020, 0.5F)).border(1, rgb(0xFFFFFF, 0.3F));
      row.child(random() % 6 == 0 ? "Wörter, fj — 🚀" : "plain text");
      if (random() % 7 == 0) row.child(button(Id("b", i), "Press", true, window.app()));
      root.child(row);
    }
    return root;
  };
  test.show(page, 300, 400);
  for (const float scale : {1.0F, 1.5F}) {
    Surface kept(*test.text_system, ""), whole(*test.text_system, "");
    // Sized and painted whole just once per scale. From here on it gets only the damage, so a
    // rectangle missing in one step stays visible in the later ones.
    kept.resize({300, 400}, scale);
    const Rect all{0, 0, 300, 400};
    kept.paint(test.window->scene(), {&all, 1});
    for (int i = 0; i < 15; i++) {
      test.app.set_global(i);
      kept.paint(test.window->scene(), test.draw());
      // The reference is painted whole in each step, from the same scene as the kept surface.
      whole.resize({300, 400}, scale);
      whole.paint(test.window->scene(), {&all, 1});
      const std::span all_pixels(whole.pixels(), static_cast<std::size_t>(whole.width() * whole.height()));
      // The first differing pixel; when there is none the distance is the full count, which is
      // what the assertion wants.
      const auto differs = std::mismatch(all_pixels.begin(), all_pixels.end(), kept.pixels()).first;
      ASSERT_EQ(differs - all_pixels.begin(), std::ssize(all_pixels)) << "scale " << scale << ", step " << i;
    }
  }
}

TEST(Paint, AStripThatCoversABoxShowsItsMiddle) {
  TestApp test(make_qt_text());
  constexpr int length = 60'000;  // as wide as the box it would take gigabytes
  auto strip = std::make_shared<RenderImage>(RenderImage{1, length, std::vector(length, 0xFF0000FF)});
  // Six pixels around the middle, 29997 to 30002. Covering a box 100 wide enlarges the strip 100
  // times, so they become 600 rows, far more than the 50 that show.
  std::fill_n(strip->pixels.begin() + length / 2 - 3, 6, 0xFFFF0000);
  test.show([&](Window&) { return Box().child(Image(strip, Fit::cover).full_size()); }, 100, 50);
  Surface surface(*test.text_system, "");
  surface.resize({100, 50}, 1);
  const Rect all{0, 0, 100, 50};
  surface.paint(test.window->scene(), {&all, 1});
  const std::span pixels(surface.pixels(), 5000);
  EXPECT_EQ(std::ranges::count(pixels, 0xFFFF0000), 5000);
}

TEST(Paint, StrokesCoverWhatTheirWidthSays) {
  TestApp test(make_qt_text());
  const std::vector<std::vector<Point>> lines{{{10, 10}, {90, 10}, {90, 40}}, {{50, 5}, {50, 45}}};
  test.show(
      [&](Window&) {
        return Canvas({},
                      [&](Rect, Painter& painter, Window&) { painter.path(lines, rgb(0xFF0000, 0.5F), 4); })
            .full_size();
      },
      100, 50);
  Surface surface(*test.text_system, "");
  surface.resize({100, 50}, 1);
  const Rect all{0, 0, 100, 50};
  surface.paint(test.window->scene(), {&all, 1});
  // The shift binds tighter than the mask, so this takes the red byte of 0xAARRGGBB.
  const auto red = [&](int x, int y) { return surface.pixels()[y * 100 + x] >> 16 & 0xFF; };
  const auto plain = red(30, 10);
  EXPECT_GT(plain, red(30, 20) + 100);
  EXPECT_EQ(red(50, 10), plain) << "no darker where lines cross";
  EXPECT_EQ(red(30, 8), plain);
  // Row 12 is the first below the stroke and row 7 the last above it, so both show the bare
  // background.
  EXPECT_EQ(red(30, 12), red(30, 7)) << "4 px wide, from 8 to 12";
  // The line down at x = 90 covers columns 88 to 91.
  EXPECT_EQ(red(89, 30), plain);
  // Painted in two parts it is the same.
  const std::vector<std::uint32_t> whole(surface.pixels(), surface.pixels() + 5000);
  // The seam at x = 47 cuts through the horizontal stroke, where a half-transparent colour painted
  // twice or left out would show.
  const Rect halves[] = {{0, 0, 47, 50}, {47, 0, 53, 50}};
  surface.paint(test.window->scene(), halves);
  EXPECT_TRUE(std::equal(whole.begin(), whole.end(), surface.pixels()));
}

}  // namespace
}  // namespace tarv::ui
