/*
 * Takes the platform's input events and finds the elements whose handlers should hear them.
 * Pointer events go to the hits under the pointer, topmost first, and keys to the focused element
 * and then its ancestors; in both cases a handler can stop the event before it reaches the next
 * element. What must last between events, such as the pressed, hovered and tooltip elements, is
 * kept as a path and not as a node, because a frame in between may replace the nodes. Each
 * platform event runs within an App::Update, and work that must wait for its end is deferred with
 * a weak `alive_`, as the window may be gone by then.
 */
#include "src/ui/node.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {
constexpr float wheel_line = 20;

bool is_press(std::string_view key) {
  return key == "enter" || key == "space" || key == " ";
}

}  // namespace

// A handle set on the element wins. Without one, a named element with a handler for left clicks
// gets a handle made from its path, so the keyboard can reach it. An unnamed one gets none, since
// its path changes with its position.
FocusHandle focus_of(const Node& node) {
  if (!node.extras || node.extras->focus) return node.extras ? node.extras->focus : FocusHandle();
  const bool clicks = !node.id.empty() && std::ranges::any_of(node.extras->mouse, [](const auto& handler) {
    return handler.kind == MouseKind::click && handler.button == MouseButton::left;
  });
  return clicks ? FocusHandle::of(node.path) : FocusHandle();
}

// The elements under the pointer, the topmost first.
std::vector<Node*> Window::hit_nodes(Point at, bool for_scrolling) const {
  std::vector<Node*> out;
  for (auto hit = hits_.rbegin(); hit != hits_.rend(); ++hit) {
    if (!hit->bounds.contains(at)) continue;
    out.push_back(hit->node);
    const Occlude occlude = hit->node->extras ? hit->node->extras->occlude : Occlude::none;
    // The occluding element is already in the list; only what lies beneath it is cut off.
    // Occlude::clicks still lets the wheel through to what is below.
    if (occlude == Occlude::all || (occlude == Occlude::clicks && !for_scrolling)) break;
  }
  return out;
}

// True when something must be painted anew.
bool Window::update_hover() {
  const std::vector<Node*> under = hit_nodes(pointer_);
  bool changed = false;
  // Goes through all hits and not only those under the pointer, since the elements it has left
  // must lose their mark too.
  for (const Hit& hit : hits_) {
    const bool now = contains(under, hit.node);
    if (hit.node->hovered == now) continue;
    hit.node->hovered = now;
    // Only a hover style or a group can change the look, so other elements cost no repaint.
    changed |= hit.node->extras && (hit.node->extras->hover_style || !hit.node->extras->group.empty());
  }
  Cursor cursor = Cursor::arrow;
  for (const Node* node : under) {
    // The topmost element with a cursor of its own decides, and its content goes before its style.
    // `inherit` passes the question on to the next one beneath.
    const Cursor own = node->content ? node->content->cursor_at(pointer_) : Cursor::inherit;
    if (own == Cursor::inherit && node->paint.cursor == Cursor::inherit) continue;
    cursor = own == Cursor::inherit ? node->paint.cursor : own;
    break;
  }
  platform_->set_cursor(cursor);
  return changed;
}

void Window::tell_hover(const std::vector<Node*>& under) {
  std::vector<std::uint64_t> now;
  for (const Node* node : under) {
    if (node->extras && !node->extras->hover.empty()) now.push_back(node->path);
  }
  if (now == hovered_) return;
  // Stored before the handlers run, so that an event raised by one of them compares with the new
  // state.
  const auto before = std::exchange(hovered_, now);
  // The handlers run over a copy, as they may lead to a change of `hits_`.
  for (const Hit& hit : std::vector(hits_)) {
    if (!hit.node->extras || hit.node->extras->hover.empty()) continue;
    const bool was = contains(before, hit.node->path), is = contains(now, hit.node->path);
    if (was == is) continue;
    for (const auto& call : hit.node->extras->hover) call(is, *this);
  }
}

void Window::watch_tooltip(const std::vector<Node*>& under) {
  std::uint64_t path = 0;
  for (const Node* node : under) {
    if (!node->extras || !node->extras->tooltip) continue;
    path = node->path;
    break;
  }
  // Moving within the same element keeps the waiting time running; only another element, or none
  // (0), starts it anew.
  if (path == tooltip_) return;
  tooltip_ = path;
  tooltip_since_ = app_.now();
  if (std::exchange(tooltip_element_, std::nullopt)) redraw();
  if (path == 0) return;
  app_.executor().after(tooltip_delay, [this, path, alive = std::weak_ptr(alive_)] {
    // The timer can't be taken back, so it checks whether the pointer is still on the element it
    // was started for.
    if (alive.lock() && tooltip_ == path) redraw();
  });
}

void Window::call_mouse(const std::vector<Node*>& nodes, MouseKind kind, MouseEvent& event) {
  for (const Node* node : nodes) {
    if (!node->extras) continue;
    for (const auto& handler : node->extras->mouse) {
      // A move is heard whatever button is held; the other kinds only reach handlers for the
      // event's button.
      if (handler.kind != kind || (kind != MouseKind::move && handler.button != event.button)) continue;
      handler.call(event, *this);
    }
    // Checked after all handlers of the element: stopping an event spares the elements behind it,
    // not the other handlers of the same one.
    if (event.stopped) return;
  }
}

// What stands within an element counts as a part of it, wherever it shows: a menu that hangs on its button.
void Window::call_outside(MouseKind kind, MouseEvent& event, const std::vector<Node*>& under) {
  std::vector<const Node*> inside;
  for (const Node* node : under) {
    // Climbs until it meets a node already listed, whose ancestors are then listed as well.
    for (; node && !contains(inside, node); node = node->parent) inside.push_back(node);
  }
  for (std::size_t i = hits_.size(); i-- > 0;) {
    const Hit& hit = hits_[i];
    if (!hit.node->extras || contains(inside, hit.node)) continue;
    for (const auto& handler : hit.node->extras->mouse) {
      // Neither the button nor `stopped` is looked at, so each handler outside hears of it.
      if (handler.kind == kind) handler.call(event, *this);
    }
  }
}

void Window::mouse_pressed(MouseEvent event) {
  const App::Update scope(app_);
  // Brings the pointer, the hover and the cursor to this place first, as a press may come without
  // a move before it.
  mouse_moved(event);
  held_ = event.button;
  press_position_ = event.position;
  pressed_ = 0;
  watch_tooltip({});
  const std::vector<Node*> under = hit_nodes(event.position);
  call_outside(MouseKind::press_outside, event, under);
  // A handler outside may have stopped the event; the elements under the pointer must still get
  // their press.
  event.stopped = false;
  const auto clickable = std::ranges::find_if(under, [&](const Node* node) {
    return node->extras &&
           std::ranges::any_of(node->extras->mouse, [](const auto& h) { return h.kind == MouseKind::click; });
  });
  // Remembers the topmost element with a click handler. mouse_released() makes a click of it if
  // the pointer is still over that path.
  if (event.button == MouseButton::left && clickable != under.end()) pressed_ = (*clickable)->path;
  for (const Node* node : under) {
    // Only a handle set on the element counts here; one derived from a click handler doesn't take
    // the focus on a press.
    if (!node->extras || !node->extras->focus) continue;
    focus(node->extras->focus);
    break;
  }
  call_mouse(under, MouseKind::press, event);
  // The window is moved only by a left press that nothing stopped and no click handler waits for.
  if (event.stopped || pressed_ != 0 || event.button != MouseButton::left) return;
  for (const Node* node : under) {
    // The first element that is a drag region or has mouse handlers decides. A control with
    // handlers on top of a title bar therefore doesn't move the window.
    if (!node->extras || (!node->extras->drag_region && node->extras->mouse.empty())) continue;
    if (!node->extras->drag_region) return;
    if (event.clicks == 2) {
      platform_->zoom();
    } else {
      platform_->start_move();
    }
    return;
  }
}

void Window::mouse_released(MouseEvent event) {
  const App::Update scope(app_);
  pointer_ = event.position;
  held_ = MouseButton::none;
  // Captures hear the release wherever it happens, so a drag can end outside its element. The copy
  // keeps the loop valid if a handler changes the list.
  for (const auto& capture : std::vector(captures_)) {
    if (capture.second) capture.second(event, *this);
  }
  // Taken out before the handlers run, so that the press can't count a second time.
  const std::uint64_t pressed = std::exchange(pressed_, 0);
  const std::vector<Node*> under = hit_nodes(event.position);
  call_outside(MouseKind::release_outside, event, under);
  event.stopped = false;
  call_mouse(under, MouseKind::release, event);
  if (pressed == 0 || event.button != MouseButton::left) return;
  const auto clicked = std::ranges::find(under, pressed, &Node::path);
  // The click goes to this one element and not to those around it. It comes even if a release
  // handler stopped the event, because `stopped` is only checked after an element's handlers.
  if (clicked != under.end()) call_mouse({*clicked}, MouseKind::click, event);
}

void Window::mouse_moved(MouseEvent event) {
  const App::Update scope(app_);
  pointer_ = event.position;
  // The button held since the press is filled in, so a handler can tell a drag from a plain move.
  event.button = held_;
  for (const auto& capture : std::vector(captures_)) {
    if (capture.first) capture.first(event, *this);
  }
  if (update_hover()) redraw();
  const std::vector<Node*> under = hit_nodes(event.position);
  tell_hover(under);
  watch_tooltip(under);
  call_mouse(under, MouseKind::move, event);
}

void Window::mouse_left() {
  MouseEvent event;
  // A place outside the window: the usual path for moves then ends the hover and the tooltip.
  // Captures are told of this position as well.
  event.position = {-1, -1};
  mouse_moved(event);
}

void Window::capture_mouse(Handler<MouseEvent> on_move, Handler<MouseEvent> on_release) {
  captures_.emplace_back(std::move(on_move), std::move(on_release));
}

void Window::wheel(WheelEvent event) {
  const App::Update scope(app_);
  // Lines become pixels: 3 lines scroll 60 px, while deltas that are not in lines are taken as
  // they are.
  const float step = event.in_lines ? wheel_line : 1;
  Point left{event.delta.x * step, event.delta.y * step};
  // Shift turns the wheel sideways, unless the event already brings a horizontal part of its own.
  if (event.modifiers.shift && left.x == 0) std::swap(left.x, left.y);
  for (Node* node : hit_nodes(event.position, true)) {
    if (node->extras) {
      // An element's own handlers come before its scrolling and can take the event over by
      // stopping it.
      for (const auto& call : node->extras->wheel) call(event, *this);
    }
    if (event.stopped) return;
    if (!node->layout.scrolls()) continue;
    const ScrollHandle handle = scroll_of(*node);
    const Point before = handle.offset();
    handle.set_offset(before + left);
    // What counts is how far the box really moved, not what was asked of it.
    const Point moved = handle.offset() - before;
    if (moved == Point()) continue;  // at its end: what is around it scrolls on
    redraw();
    // A finger never moves quite straight: a box that took one direction leaves the other to those around it.
    if (moved.x != 0) left.x = 0;
    // The whole direction is used up even by a short move: if 30 px are asked for and the box has
    // 10 left, the other 20 don't go to the box around it.
    if (moved.y != 0) left.y = 0;
    if (left == Point()) return;
  }
}

void Window::pinch(PinchEvent event) {
  const App::Update scope(app_);
  for (const Node* node : hit_nodes(event.position)) {
    if (!node->extras) continue;
    for (const auto& call : node->extras->pinch) call(event, *this);
    if (event.stopped) return;
  }
}

void Window::files_dropped(FilesEvent event) {
  const App::Update scope(app_);
  for (const Node* node : hit_nodes(event.position)) {
    if (!node->extras || node->extras->files.empty()) continue;
    for (const auto& call : node->extras->files) call(event, *this);
    // The topmost element with handlers for files takes the drop alone.
    return;
  }
}

void Window::focus(FocusHandle handle) {
  if (focused_ == handle) return;
  focused_ = handle;
  // Forgotten so that the next draw() sees a change of focus and tells the platform about the new
  // input.
  input_focus_ = {};
  // The next field can be typed into once it has been painted.
  if (const auto left = std::exchange(input_, nullptr); left && left->marked_range()) {
    // The field being left still has marked text from a composition. `left` is held by the task,
    // so the text can be settled even if the field is gone by then; the platform is only told
    // while the window lives.
    app_.defer([this, left, alive = std::weak_ptr(alive_)](App&) {
      left->unmark_text();
      if (alive.lock()) platform_->end_composition();
    });
  }
  render_all_ = true;  // a view may show where the focus is
  redraw();
  platform_->input_changed();
}

// In reading order, also those out of sight. Not the window itself, which has the focus when nothing else
// has.
std::vector<Node*> Window::focusables() const {
  std::vector<Node*> out;
  const std::function<void(Node&)> add = [&](Node& node) {
    // Hides everything within as well, since the children are not visited.
    if (node.paint.hidden) return;
    if (&node != root() && focus_of(node)) out.push_back(&node);
    for (const Element& child : node.children) add(child.node());
  };
  if (root_) add(root_->node());
  return out;
}

void Window::focus_next(int direction) {
  const std::vector<Node*> all = focusables();
  if (all.empty()) return;
  const auto found = std::ranges::find(all, focused_node());
  // Used when nothing in the list has the focus: forwards begins at the first element, backwards
  // at the last.
  std::size_t index = direction > 0 ? 0 : all.size() - 1;
  if (found != all.end()) {
    // Adding the size before the modulo keeps the unsigned sum from falling below zero. With three
    // elements, going back from 0 gives (0 + 3 + 2) % 3 = 2, and going on from 2 gives (2 + 3 + 1)
    // % 3 = 0.
    index =
        (static_cast<std::size_t>(found - all.begin()) + all.size() + (direction > 0 ? 1 : all.size() - 1)) %
        all.size();
  }
  focus(focus_of(*all[index]));
  scrolls_to_focused_ = true;
  // focus() returns early when the only element already has the focus; the scroll still needs a
  // frame.
  redraw();
}

void Window::show_focused() {
  const Node* node = focused_node();
  // An element among the hits is in sight already, and the root stands for no focus at all.
  if (node == root() || std::ranges::any_of(hits_, [&](const Hit& hit) { return hit.node == node; })) return;
  scrolls_to_focused_ = true;
  redraw();
}

Node* Window::focused_node() const {
  if (!focused_) return root();
  const std::vector<Node*> all = focusables();
  const auto found = std::ranges::find_if(all, [&](const Node* node) { return focus_of(*node) == focused_; });
  // If the focused element has gone or is hidden, the root takes its place, so keys still find
  // handlers there. It is null before the first frame.
  return found != all.end() ? *found : root();
}

bool Window::dispatch_action(Action action) {
  for (const Node* node = focused_node(); node; node = node->parent) {
    if (!node->extras) continue;
    for (const auto& [wanted, call] : node->extras->actions) {
      if (wanted != action) continue;
      ActionEvent event{action};
      call(event, *this);
      // A handler uses the action up unless it passes it on; then the ancestors are asked, and the
      // app last.
      if (!event.passed_on) return true;
    }
  }
  return app_.run_action(action, *this);
}

void Window::dispatch(Action action) {
  app_.defer([this, action, alive = std::weak_ptr(alive_)](App&) {
    if (alive.lock()) dispatch_action(action);
  });
}

// Tries one use of the key after another, and the first that takes it ends the search: an open
// escape handler, bound actions, the elements' key handlers, Tab, a press on the focused element,
// and at last typing.
void Window::key_pressed(KeyEvent event) {
  const App::Update scope(app_);
  if (event.keystroke.key == "escape") {
    const auto open = std::find_if(hits_.rbegin(), hits_.rend(), [](const Hit& hit) {
      return hit.node->extras && hit.node->extras->escape;
    });
    // The topmost one takes the key alone, so stacked menus close one at a time. It is called
    // through a copy, because the call may remove the element that holds it.
    if (open != hits_.rend()) return Handler<KeyEvent>(open->node->extras->escape)(event, *this);
  }
  std::vector<std::string> contexts;
  for (const Node* node = focused_node(); node; node = node->parent) {
    if (node->extras && !node->extras->key_context.empty())
      contexts.insert(contexts.begin(), node->extras->key_context);
  }
  // An action that nobody takes lets the next one try, and after the last the key goes on as a
  // plain key.
  for (const Action& action : app_.keys().actions_for(event.keystroke, contexts)) {
    if (dispatch_action(action)) return;
  }
  for (const Node* node = focused_node(); node; node = node->parent) {
    if (!node->extras) continue;
    for (const auto& [down, call] : node->extras->keys) {
      if (down) call(event, *this);
    }
    if (event.stopped) return;
  }
  const Modifiers& held = event.keystroke.modifiers;
  // Comes after the key handlers, so an element can keep Tab for itself by stopping the event.
  if (event.keystroke.key == "tab" && !held.ctrl && !held.alt && !held.cmd)
    return focus_next(held.shift ? -1 : 1);
  // Holds only for a focus derived from a click handler. An element with a handle of its own must
  // handle Enter and Space itself.
  if (Node* node = focused_node(); node && focused_ && focused_ == FocusHandle::of(node->path) &&
                                   !held.ctrl && !held.alt && !held.cmd && is_press(event.keystroke.key)) {
    MouseEvent click;
    // The click is placed in the middle of the element, as there is no pointer position to give.
    click.position = node->bounds.origin() + Point{node->bounds.width / 2, node->bounds.height / 2};
    return call_mouse({node}, MouseKind::click, click);
  }
  // AltGr comes as ctrl and alt together.
  const bool types = held.ctrl == held.alt && !held.cmd;
  // Control characters are not typed. The cast matters for UTF-8: the first byte of "é" is 195,
  // which as a signed char would be -61 and look like a control character.
  if (input_ && types && !event.text.empty() && static_cast<unsigned char>(event.text[0]) >= ' ' &&
      event.text != "\x7f") {
    input_->replace_text(std::nullopt, event.text);
  }
}

// The release goes to whatever has the focus now, which may not be the element that got the press.
// It runs no actions and types nothing.
void Window::key_released(KeyEvent event) {
  const App::Update scope(app_);
  for (const Node* node = focused_node(); node; node = node->parent) {
    if (!node->extras) continue;
    for (const auto& [down, call] : node->extras->keys) {
      if (!down) call(event, *this);
    }
    if (event.stopped) return;
  }
}

}  // namespace tarv::ui
