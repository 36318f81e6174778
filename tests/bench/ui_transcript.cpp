// What a task of 5,000 messages costs: to open it, for each word that arrives, to scroll. Processor time of
// one core, and memory.
#include <fmt/core.h>

#include <cstdlib>
#include <ctime>
#include <fstream>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/ui/qt/qt.h"
#include "src/ui/test_app.h"
#include "src/views/main_window.h"

using namespace tarv;

namespace {

constexpr float width = 1280, height = 820;
// Covers bold, inline code, a link, emphasis, a numbered list, a code block and a table, so that
// every reply makes the view lay out all of them.
constexpr const char* reply =
    "The file was **left behind** when `open` failed. I changed [two things](https://example.com):\n\n"
    "1. It is created *after* the lock is held.\n2. Errors say what to do.\n\n"
    "```rust\nfn main() {\n  let lock = take(\"engine.lock\")?;\n}\n```\n\n"
    "| Case | Before | After |\n|---|---|---|\n| Fresh | 12 ms | 3 ms |\n";

// Counts the calling thread alone: time spent asleep or on other threads does not show in the
// figures.
double cpu_ms() {
  timespec now{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) * 1e3 + static_cast<double>(now.tv_nsec) / 1e6;
}

// The second field of statm is the resident set in pages, taken as 4096 bytes each: 25,000 pages
// give 102.4 MB. If the file can't be read, the result is 0.
double memory_mb() {
  std::ifstream file("/proc/self/statm");
  double pages = 0, resident = 0;
  file >> pages >> resident;
  return resident * 4096 / 1e6;
}

// A round is five items, a question, two tool calls, a thought and a reply, so 1,000 rounds make
// the 5,000 messages.
app::TaskState long_task() {
  app::TaskState task;
  task.id = "long";
  task.loaded = true;
  for (int i = 0; i < 1000; i++) {
    const std::string id = std::to_string(i);
    task.items.emplace_back(app::UserMessage{.text = "Please look at number " + id});
    for (const char* kind : {"read", "execute"})
      task.items.emplace_back(app::ToolCallEntry{.id = kind + id,
                                                 .title = "Run",
                                                 .kind = kind,
                                                 .status = "completed",
                                                 .text = "12 tests passed\n1 failed",
                                                 .locations = {"src/main.cpp"}});
    task.items.emplace_back(app::Thought{.text = "Let me see.", .seconds = 2, .done = true});
    task.items.emplace_back(app::AgentMessage{.text = reply});
  }
  return task;
}

// Times the change together with the draw and the paint that follow it. The middle of the sorted
// times is printed, for 500 runs the one at index 250, so a single slow frame does not move it.
// `times` must be at least 1, since the list may not be empty.
template <class Change>
void measure(const char* name, int times, ui::TestApp& test, ui::Surface& surface, Change change) {
  std::vector<double> all;
  for (int i = 0; i < times; i++) {
    const double start = cpu_ms();
    change(i);
    const auto damage = test.window->draw();
    surface.paint(test.window->scene(), damage);
    all.push_back(cpu_ms() - start);
  }
  std::ranges::sort(all);
  fmt::print("{:<24}{:>8.3f} ms, the slowest {:.1f}\n", name, all[all.size() / 2], all.back());
}

}  // namespace

int main(int argc, char** argv) {
  // Qt picks its platform when the application object is made, so this has to stand before the
  // session.
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  ui::QtSession session(argc, argv);
  const TestFolder folder;
  home::setOverride(folder.path());
  (void)db::set_pref("onboarded", true);
  ui::TestApp test(ui::make_qt_text());
  test.platform.assets_folder = TARV_ASSETS;
  const auto app =
      app::TarvApp::create(test.app, {.draw = views::main_window, .start_engine = [](const EngineEvents&) {
                                        // No engine starts, so nothing but the code below changes
                                        // the transcript.
                                        return std::expected<Engine, std::string>(std::unexpected("none"));
                                      }});
  test.open(app, width, height);
  test.run_until_idle();
  ui::Surface surface(*test.text_system, TARV_ASSETS);
  surface.resize({width, height}, 1);
  const auto change = [&](auto f) {
    app.update(test.app, [&](app::TarvApp& self, app::TarvApp::Cx& cx) {
      f(self);
      cx.notify();
    });
  };
  change([](app::TarvApp& self) { self.work.tasks["long"] = long_task(); });
  // Read after the task is stored: the difference is what opening it costs, without the messages
  // themselves.
  const double before = memory_mb();
  measure("open", 1, test, surface,
          [&](int) { change([](app::TarvApp& self) { self.work.open_session = "long"; }); });
  fmt::print("{:<24}{:>8.1f} MB more\n", "memory", memory_mb() - before);
  change([](app::TarvApp& self) {
    app::TaskState& task = *self.work.active_thread();
    task.running = true;
    // Taken before the two items are added, so it is 5000, the index of "Go on".
    task.turn_start = task.items.size();
    task.items.emplace_back(app::UserMessage{.text = "Go on"});
    task.items.emplace_back(app::AgentMessage{.text = reply});
  });
  measure("a word arrives", 500, test, surface, [&](int i) {
    change([i](app::TarvApp& self) {
      // The reply has to be the last item, or std::get throws. Every 30th word, from the first on,
      // begins a new paragraph instead, so the text grows in blocks as well as in length.
      std::get<app::AgentMessage>(self.work.active_thread()->items.back()).text +=
          i % 30 ? " word" : "\n\nNew";
      self.chat.scroll.scroll_to_end();
    });
  });
  measure("a letter is typed", 200, test, surface, [&](int) { test.type("a"); });
  measure("scroll", 200, test, surface, [&](int) { test.wheel("transcript", {0, 1}); });
  db::close();
  return 0;
}
