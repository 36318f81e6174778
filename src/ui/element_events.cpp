// The handlers of an element.
#include "src/ui/element.h"

namespace tarv::ui {

// Mouse handlers share one list, in the order of the calls, and are told apart by kind and button.
// Adding one keeps the earlier ones. A click is tied to the left button.
Element& Element::on_click(Handler<MouseEvent> f) {
  extras().mouse.push_back({MouseKind::click, MouseButton::left, std::move(f)});
  return *this;
}

Element& Element::on_press_outside(Handler<MouseEvent> f) {
  extras().mouse.push_back({MouseKind::press_outside, MouseButton::left, std::move(f)});
  return *this;
}

Element& Element::on_release_outside(Handler<MouseEvent> f) {
  extras().mouse.push_back({MouseKind::release_outside, MouseButton::left, std::move(f)});
  return *this;
}

Element& Element::on_press(Handler<MouseEvent> f, MouseButton button) {
  extras().mouse.push_back({MouseKind::press, button, std::move(f)});
  return *this;
}

Element& Element::on_release(Handler<MouseEvent> f, MouseButton button) {
  extras().mouse.push_back({MouseKind::release, button, std::move(f)});
  return *this;
}

// No button is named here, as the event itself tells which one is held.
Element& Element::on_move(Handler<MouseEvent> f) {
  extras().mouse.push_back({MouseKind::move, MouseButton::none, std::move(f)});
  return *this;
}

Element& Element::on_hover(std::function<void(bool, Window&)> f) {
  extras().hover.push_back(std::move(f));
  return *this;
}

Element& Element::on_wheel(Handler<WheelEvent> f) {
  extras().wheel.push_back(std::move(f));
  return *this;
}

Element& Element::on_pinch(Handler<PinchEvent> f) {
  extras().pinch.push_back(std::move(f));
  return *this;
}

// Both directions of a key share one list, where true marks a press and false a release.
Element& Element::on_key_down(Handler<KeyEvent> f) {
  extras().keys.emplace_back(true, std::move(f));
  return *this;
}

Element& Element::on_key_up(Handler<KeyEvent> f) {
  extras().keys.emplace_back(false, std::move(f));
  return *this;
}

// There is a single slot, so a second call replaces the first handler, unlike the lists around it.
Element& Element::on_escape(Handler<KeyEvent> f) {
  extras().escape = std::move(f);
  return *this;
}

// Does not look for the same action, so two handlers for one action both stay, in the order of the
// calls.
Element& Element::on_action(Action action, Handler<ActionEvent> f) {
  extras().actions.emplace_back(action, std::move(f));
  return *this;
}

Element& Element::on_files_dropped(Handler<FilesEvent> f) {
  extras().files.push_back(std::move(f));
  return *this;
}

}  // namespace tarv::ui
