// What a picture costs that changes with every frame and fills the window: the backdrop, a video, a drawing.
#include <fmt/core.h>

#include <cstdlib>
#include <ctime>

#include "src/ui/painter.h"
#include "src/ui/qt/qt.h"
#include "src/ui/test_app.h"

using namespace tarv;
using namespace tarv::ui;

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  const QtSession session(argc, argv);
  const auto cpu_ms = [] {
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
  };
  // Calls build anew for every frame, but outside the time: only painting the finished scene is
  // measured. Each measurement has its own app and surface, so none gains from what an earlier one
  // left behind.
  const auto measure = [&](const char* what, const std::function<Element()>& build) {
    TestApp test(make_qt_text());
    std::vector<double> all;
    Surface surface(*test.text_system, "");
    surface.resize({1280, 820}, 1);
    // Given as the damage of each frame, so the whole window is painted every time.
    const Rect whole{0, 0, 1280, 820};
    for (std::uint32_t i = 0; i < 100; i++) {
      test.show([&](Window&) { return Box().child(build().full_size()); }, 1280, 820);
      const double start = cpu_ms();
      surface.paint(test.window->scene(), {&whole, 1});
      all.push_back(cpu_ms() - start);
    }
    std::ranges::sort(all);
    // Of a hundred sorted times, index 50 is the upper of the two middle ones.
    fmt::print("{}: {:.2f} ms a frame, the slowest of a hundred {:.2f}\n", what, all[50], all.back());
  };
  const auto picture = [](int width, int height, std::uint32_t color) {
    // Captures by value, as the parameters are gone when measure calls it. Each call makes a new
    // RenderImage, so no frame shows the object of the one before.
    return [=] {
      return Image(std::make_shared<RenderImage>(RenderImage{
                       width, height, std::vector(static_cast<std::size_t>(width) * height, color)}),
                   Fit::fill);
    };
  };
  measure("backdrop, 560 by 280", picture(560, 280, 0x80406000));
  measure("video, 854 by 480", picture(854, 480, 0xFF406000));
  // 2,073,600 pixels, scaled down to the window, against 409,920 scaled up in the line before.
  measure("video, 1920 by 1080", picture(1920, 1080, 0xFF406000));
  measure("100 pen strokes of 200 points", [] {
    return Canvas({}, [](Rect, Painter& painter, Window&) {
      for (int i = 0; i < 100; i++) {
        std::vector<Point> points;
        for (int j = 0; j < 200; j++) {
          const float t = static_cast<float>(j);
          // The strokes lie in a grid of ten by ten, as i / 10 drops the rest: stroke 37 starts at
          // x 850 and swings 25 around y 270. Each is about 100 wide in a cell of 120, so
          // neighbours in a row stay apart.
          points.push_back({static_cast<float>(i % 10) * 120 + t * 0.5F + 10,
                            static_cast<float>(i / 10) * 80 + 30 + 25 * std::sin(t / 9)});
        }
        painter.path({points}, rgb(0xFFFFFF), 3);
      }
    });
  });
}
