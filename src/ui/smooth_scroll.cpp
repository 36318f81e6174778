#include "src/ui/smooth_scroll.h"

namespace tarv::ui::smooth_scroll {

namespace {

constexpr float wheel_line = 42;
constexpr float dead_zone = 0.01F;
constexpr double tick = 12;           // ms
constexpr double time_constant = 40;  // ms
constexpr double longest = 320;       // ms
constexpr float arrival = 0.45F;

Point clamped(Point point, Size most) {
  return {std::clamp(point.x, -std::max(0.0F, most.width), 0.0F),
          std::clamp(point.y, -std::max(0.0F, most.height), 0.0F)};
}

bool is_near(Point a, Point b, float distance) {
  return std::abs(a.x - b.x) < distance && std::abs(a.y - b.y) < distance;
}

}  // namespace

void on_wheel(WheelEvent& event, Window& window, const ScrollHandle& handle, State& state) {
  if (!event.in_lines) {
    state.task_ = {};
    return;
  }
  Point by{event.delta.x * wheel_line, event.delta.y * wheel_line};
  if (event.modifiers.shift && event.delta.x == 0) by = {by.y, 0};
  if (is_near(by, {}, dead_zone)) return;
  event.stop_propagation();
  const bool running = state.is_animating();
  if (!running) handle.state().shifted = 0;
  state.target_ = clamped((running ? state.target_ : handle.offset()) + by, handle.max_offset());
  if (running) return;

  App& app = window.app();
  // The state owns the task, so that it outlives it.
  state.task_ = start_task(app, [&app, &state, handle, redraw = window.redrawer()]() -> Task<> {
    const double start = app.now();
    for (double before = start; true;) {
      co_await wait_ms(app, tick);
      const double now = app.now(), step = std::clamp(now - before, 4.0, 50.0);
      before = now;
      state.target_.y += std::exchange(handle.state().shifted, 0.0F);
      const Point at = handle.offset(), target = state.target_;
      const auto part = static_cast<float>(1 - std::exp(-step / time_constant));
      const Point next{at.x + (target.x - at.x) * part, at.y + (target.y - at.y) * part};
      const bool last = is_near(target, next, arrival) || now - start >= longest;
      handle.set_offset(last ? target : next);
      redraw();
      if (last) co_return;
    }
  });
}

Element attach(Element box, const ScrollHandle& handle, const std::shared_ptr<State>& state) {
  box.scroll_handle(handle).on_wheel(
      [handle, state](WheelEvent& event, Window& window) { on_wheel(event, window, handle, *state); });
  return box;
}

}  // namespace tarv::ui::smooth_scroll
