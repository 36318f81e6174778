// What the user does, as elements hear of it.
#pragma once

#include "src/ui/actions.h"
#include "src/ui/geometry.h"

namespace tarv::ui {

struct Event {
  bool stopped = false;
  void stop_propagation() { stopped = true; }
};

enum class MouseButton : std::uint8_t { none, left, right, middle };

struct MouseEvent : Event {
  Point position;                          // in the window
  MouseButton button = MouseButton::left;  // for a move: the one that is held
  int clicks = 1;
  Modifiers modifiers;
};

struct WheelEvent : Event {
  Point position;
  Point delta;            // positive: towards the start
  bool in_lines = false;  // a wheel's steps; a touchpad counts pixels
  Modifiers modifiers;
};

struct PinchEvent : Event {
  Point position;
  float scale = 1;
};

struct KeyEvent : Event {
  Keystroke keystroke;
  std::string text;  // what the key types, if anything
};

struct FilesEvent : Event {
  Point position;
  std::vector<std::string> paths;
};

struct ActionEvent {
  Action action;
  bool passed_on = false;
  // Leaves the action to the next handler, then to the key's next binding.
  void pass_on() { passed_on = true; }
};

}  // namespace tarv::ui
