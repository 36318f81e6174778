// Scroll boxes that glide to where the mouse wheel sends them.
#pragma once

#include "src/ui/task.h"
#include "src/ui/window.h"

namespace tarv::ui::smooth_scroll {

// One for each box, kept by its view.
class State {
 public:
  bool is_animating() const { return !task_.is_done(); }
  Point target() const { return target_; }

 private:
  friend void on_wheel(WheelEvent& event, Window& window, const ScrollHandle& handle, State& state);
  Point target_;
  Task<> task_;
};

// Makes the box scroll with this handle. A touchpad's pixels scroll at once, as everywhere.
Element attach(Element box, const ScrollHandle& handle, const std::shared_ptr<State>& state);
void on_wheel(WheelEvent& event, Window& window, const ScrollHandle& handle, State& state);

}  // namespace tarv::ui::smooth_scroll
