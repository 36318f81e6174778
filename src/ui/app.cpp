/*
 * Runs the effects that updates leave behind, and keeps the windows and the action handlers. Work
 * deferred while an App::Update exists waits in effects_; when the outermost one ends, end_update
 * runs it in order, with whatever it adds. Windows and observers hear of an entity's change
 * through this queue, not in the middle of the update.
 */
#include "src/ui/app.h"

#include <cstdio>
#include <cstdlib>

#include "src/ui/actions.h"
#include "src/ui/images.h"
#include "src/ui/platform.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {
constexpr std::size_t most_effects = 100'000;  // of one update
}

void fail_nested_update(const char* type) {
  std::fprintf(stderr, "tarv: an entity was updated within its own update: %s\n", type);
  std::abort();
}

App::App(Platform& platform, TextSystem& text)
    : platform_(platform),
      text_(text),
      executor_([&platform] { return platform.now(); }, [&platform] { platform.wake(); }),
      keys_(std::make_unique<KeyMap>()),
      images_(std::make_unique<ImageStore>(*this)) {}

App::~App() {
  closed_.clear();
  platform_.images().stop();  // or the executor would wait for them
}

void App::defer(std::function<void(App&)> f) {
  // Outside any update this scope is the outermost, so f runs before defer returns.
  const Update scope(*this);
  effects_.push_back(std::move(f));
}

void App::notify_cell(const std::shared_ptr<EntityCell>& cell) {
  cell->version++;
  // Several notifications before the effect runs bring one call of the observers. The flag is
  // cleared before that call, so a change that an observer makes queues another.
  if (cell->notifying) return;
  cell->notifying = true;
  defer([cell](App& app) {
    cell->notifying = false;
    for (Window* window : std::vector(app.windows_)) window->entity_changed(*cell);
    cell->observers.call(app);
  });
}

void App::end_update() {
  // depth_ stays 1 during the loop, so an update inside an effect adds to the queue instead of
  // starting the loop again.
  if (depth_ == 1) {
    // Effects may bring on others; they run in order, with the updates all done.
    for (std::size_t i = 0; i < effects_.size(); i++) {
      if (i == most_effects) {
        std::fprintf(stderr, "tarv: an update causes others without end\n");
        std::abort();
      }
      // Moved out first: the effect may append to effects_ and so move its elements.
      const auto effect = std::move(effects_[i]);
      effect(*this);
    }
    effects_.clear();
  }
  depth_--;
}

void App::remove_window(Window& window) {
  std::erase(windows_, &window);
  defer([](App& app) { app.window_closed_.call(app); });
}

void App::close_window(std::unique_ptr<Window> window) {
  closed_.push_back(std::move(window));
  executor_.post([this] { const auto gone = std::exchange(closed_, {}); });
}

void App::globals_changed() {
  globals_version_++;
  for (Window* window : windows_) window->redraw();
}

void App::on_action(Action action, std::function<void(Window&)> f) {
  // The map's key is a view of the name, so the name must outlive the entry.
  actions_[action.name] = std::move(f);
}

bool App::run_action(Action action, Window& window) {
  const auto found = actions_.find(action.name);
  if (found == actions_.end()) return false;
  found->second(window);
  return true;
}

void App::quit() {
  if (has_quit_) return;
  // Set first, so that a listener that calls quit again returns at once.
  has_quit_ = true;
  quitting_.call(*this);
  platform_.quit();
}

App& app_of_window(Window& window) {
  return window.app();
}

}  // namespace tarv::ui
