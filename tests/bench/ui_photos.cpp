// Scrolls through a list of 500 photos of 12 megapixels: what a frame costs the main thread, and the memory.
#include <fmt/core.h>

#include <QImage>
#include <QPainter>
#include <cstdlib>
#include <ctime>

#include "engine/base/files/test_folder.h"
#include "src/ui/qt/qt.h"
#include "src/ui/test_app.h"

using namespace tarv;
using namespace tarv::ui;

namespace {

constexpr int photos = 500, frames = 600;
// A frame moves the list by about a fifth of a row.
constexpr float step = 45;  // px a frame

double cpu_ms() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

// Real time paces the frames and measures the wait at the end; the processor time above stands
// still while the thread sleeps.
double real_ms() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

// Finds a field such as "VmRSS:" and reads the number after it, skipping the blanks and stopping
// before the unit. The file counts in KiB: 204800 gives 200. A missing field or unreadable file
// gives 0.
std::size_t memory_mib(std::string_view what) {
  const std::string status = fs::readFile(fs::here, "/proc/self/status").value_or("");
  const std::size_t at = status.find(what);
  return at == status.npos ? 0 : std::strtoul(status.c_str() + at + what.size(), nullptr, 10) / 1024;
}

std::string photo(std::uint32_t seed) {
  QImage image(4000, 3000, QImage::Format_RGB32);
  for (int y = 0; y < image.height(); y++) {
    auto* row = reinterpret_cast<std::uint32_t*>(image.scanLine(y));
    for (int x = 0; x < image.width(); x++) {
      seed = seed * 1664525 + 1013904223;
      // The grain, 0 to 7, keeps the JPEG from shrinking as a smooth picture would. Light is at
      // most 199, so red reaches 206, green 106, and blue stays between 51 and 250: no channel
      // spills into the next.
      const std::uint32_t grain = seed >> 29, light = static_cast<std::uint32_t>(x / 20 + y / 30) % 200;
      row[x] = (light + grain) << 16 | (light / 2 + grain) << 8 | (250 - light);
    }
  }
  const TestFolder folder;
  image.save(QString::fromStdString(folder.path("photo.jpg")), "JPEG", 90);
  // The bytes are read before the temporary folder goes, so the caller needs no file.
  return folder.read("photo.jpg");
}

}  // namespace

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  const QtSession session(argc, argv);
  const TestFolder folder;
  std::vector<std::string> made, paths;
  for (std::uint32_t i = 0; i < 5; i++) made.push_back(photo(i));
  for (std::size_t i = 0; i < photos; i++) {
    const std::string name = std::to_string(i) + ".jpg";
    // Five pictures fill 500 files, but every file has its own path: photos 0, 5 and 10 are equal
    // in content only.
    folder.write(name, made[i % made.size()]);
    paths.push_back(folder.path(name));
  }
  fmt::print("{} photos of {:.1f} MiB\n", photos, static_cast<double>(made[0].size()) / (1 << 20));
  // Frees the encoded photos, so they don't count in the memory read before scrolling.
  made.clear();

  TestPlatform platform;
  platform.image_reader = make_qt_images();
  // Declared before the app, which uses it by reference, and so destroyed after it.
  const auto text = make_qt_text();
  App app(platform, *text);
  app.set_global(theme::build_palette(theme::theme_named("dark")));
  Window window(app, {.size = {1440, 900}});
  struct List {
    // Only a reference: the vector in main must outlive the view.
    const std::vector<std::string>& paths;
    Element render(Window&, Context<List>&) const {
      // 500 paths make 100 rows of five. The function builds just the rows from first on that the
      // list asks for, and row i takes the paths from i * 5 to i * 5 + 4.
      return RowList("rows", paths.size() / 5, [this](std::size_t first, std::size_t count, Window&) {
        std::vector<Element> out;
        for (std::size_t i = first; i < first + count; i++) {
          Box row;
          row.row().gap(12).padding(6).height(212);
          for (std::size_t j = 0; j < 5; j++)
            row.child(Image(paths[i * 5 + j], Fit::cover).fill_rest().height(200).corner_radius(12));
          out.push_back(row);
        }
        return out;
      });
    }
  };
  window.set_root(app.create<List>([&](Context<List>&) { return List{paths}; }));
  Surface surface(*text, TARV_ASSETS);
  surface.resize({1440, 900}, 1);

  const std::size_t before = memory_mib("VmRSS:");
  std::vector<double> all;
  const auto frame = [&] {
    const double start = cpu_ms(), began = real_ms();
    // The platform's time is set first, so that run_due judges by the time of this frame.
    platform.time = began;
    app.executor().run_due();
    const auto damage = window.draw();
    surface.paint(window.scene(), damage);
    all.push_back(cpu_ms() - start);
    // Fills the frame up to 16 ms. If it took longer, the duration is negative and the sleep
    // returns at once.
    std::this_thread::sleep_for(std::chrono::duration<double, std::milli>(16 - (real_ms() - began)));
  };
  for (int i = 0; i < frames; i++) {
    WheelEvent event;
    event.position = {700, 400};
    // 300 frames one way, 100 back, then 200 on: 13,500 - 4,500 + 9,000 = 18,000 px, still short
    // of the 21,200 that 100 rows of 212 take. Turning back brings photos into view a second time.
    event.delta = {0, i % 400 < 300 ? -step : step};
    window.wheel(event);
    frame();
  }
  // Sorted and printed before the waiting frames below, which add to the same vector but not to
  // these figures. Of 600 the indexes are 300 and 594.
  std::ranges::sort(all);
  fmt::print("a frame: {:.2f} ms, one in a hundred {:.2f}, the slowest {:.2f}\n", all[all.size() / 2],
             all[all.size() * 99 / 100], all.back());
  const double stopped = real_ms();
  // The scene counts as complete once it holds no Quad. It changes only when a frame is drawn, so
  // the loop must go on making frames while it waits.
  const auto is_complete = [&] {
    return std::ranges::none_of(window.scene().primitives,
                                [](const Primitive& p) { return std::holds_alternative<Quad>(p.shape); });
  };
  while (!is_complete()) frame();
  fmt::print("all that shows was there {:.0f} ms after the list stood still\n", real_ms() - stopped);
  // VmHWM is the peak of the whole process, so making the photos at the start counts in it too.
  fmt::print("memory: {} MiB before, {} after, {} at most; {:.1f} of pictures\n", before,
             memory_mib("VmRSS:"), memory_mib("VmHWM:"),
             static_cast<double>(app.images().bytes()) / (1 << 20));
}
