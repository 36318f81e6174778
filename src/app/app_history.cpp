/*
 * Keeps back and forward lists of the places the window has shown, and moves between them.
 * Recording adds the present place and empties the forward list, while a move takes its target
 * from one list, puts the present place on the other and opens the target with recording switched
 * off.
 */
#include "src/app/app.h"

namespace tarv::app {

namespace {
constexpr std::size_t longest_history = 60;
}

Route TarvApp::current_route() const {
  if (window.settings_open) return {.kind = Route::Kind::settings, .page = settings.page};
  if (window.attention_open) return {.kind = Route::Kind::attention};
  const TaskState* task = work.active_thread();
  // A task with no items and no permission requests counts as the plain start page, so it gets no
  // entry under its id.
  const bool begun = task && (!task->items.empty() || !task->permissions.empty());
  return begun ? Route{.kind = Route::Kind::task, .task = task->id} : Route();
}

void TarvApp::record_history() {
  if (window.navigating) return;
  const Route now = current_route();
  if (window.back.empty() || window.back.back() != now) window.back.push_back(now);
  if (window.back.size() > longest_history) window.back.erase(window.back.begin());
  window.forward.clear();
}

void TarvApp::navigate(const Route& to, Cx& cx) {
  const Route route = to;
  window.navigating = true;
  // A task that is no longer listed leaves this null and ends at a new task below.
  const ThreadEntry* thread = route.kind == Route::Kind::task ? work.listed(route.task) : nullptr;
  if (thread) {
    open_thread(*thread, cx);
  } else if (route.kind == Route::Kind::settings) {
    open_settings(route.page, cx);
  } else if (route.kind == Route::Kind::attention) {
    window.close_pages();
    window.attention_open = true;
  } else {
    new_task(cx);
  }
  window.navigating = false;
  cx.notify();
}

void TarvApp::go_back(Cx& cx) {
  // With A and B in the back list and B on screen, B is dropped as the present place, A is opened
  // and B goes to the forward list.
  const Route now = current_route();
  while (!window.back.empty() && window.back.back() == now) window.back.pop_back();
  if (!window.back.empty()) {
    const Route to = window.back.back();
    window.back.pop_back();
    window.forward.push_back(now);
    navigate(to, cx);
  } else if (window.settings_open || window.extensions_open || window.attention_open) {
    window.forward.push_back(now);
    window.close_pages();
    cx.notify();
  }
}

void TarvApp::go_forward(Cx& cx) {
  const Route now = current_route();
  while (!window.forward.empty() && window.forward.back() == now) window.forward.pop_back();
  if (window.forward.empty()) return;
  const Route to = window.forward.back();
  window.forward.pop_back();
  window.back.push_back(now);
  navigate(to, cx);
}

}  // namespace tarv::app
