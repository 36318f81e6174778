// What a picture costs that changes with every frame and fills the window: the backdrop, a video.
#include <fmt/core.h>

#include <cstdlib>
#include <ctime>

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
  const auto measure = [&](const char* what, int width, int height, std::uint32_t color) {
    TestApp test(make_qt_text());
    std::vector<double> all;
    Surface surface(*test.text_system, "");
    surface.resize({1280, 820}, 1);
    const Rect whole{0, 0, 1280, 820};
    for (std::uint32_t i = 0; i < 100; i++) {
      auto picture = std::make_shared<RenderImage>(
          RenderImage{width, height, std::vector(static_cast<std::size_t>(width) * height, color + i)});
      test.show([&](Window&) { return Box().child(Image(picture, Fit::fill).full_size()); }, 1280, 820);
      const double start = cpu_ms();
      surface.paint(test.window->scene(), {&whole, 1});
      all.push_back(cpu_ms() - start);
    }
    std::ranges::sort(all);
    fmt::print("{}: {:.2f} ms a frame, the slowest of a hundred {:.2f}\n", what, all[50], all.back());
  };
  measure("backdrop, 560 by 280", 560, 280, 0x80406000);
  measure("video, 854 by 480", 854, 480, 0xFF406000);
  measure("video, 1920 by 1080", 1920, 1080, 0xFF406000);
}
