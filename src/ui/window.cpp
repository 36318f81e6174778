/*
 * Keeps the element tree of a window up to date and turns it into a scene, one frame at a time.
 * redraw() marks the window dirty and asks the platform for a frame; draw() then renders the views
 * that changed, prepares styles, paths and animations from the root down, lays out, paints and
 * returns what differs from the previous scene. Views, animations and scroll offsets live in maps
 * that outlast the elements, and each entry carries the number of the frame that last used it:
 * what a frame doesn't touch is forgotten at its end.
 */
#include "src/ui/window.h"

#include "src/ui/layout.h"
#include "src/ui/painter.h"
#include "src/ui/theme.h"

namespace tarv::ui {

namespace {

// The order counts: the same part under another path gives another result, so equal names in
// different places stay apart.
std::uint64_t mix(std::uint64_t path, std::uint64_t part) {
  return (path ^ (part + 0x9e3779b97f4a7c15 + (path << 6) + (path >> 2))) * 0xff51afd7ed558ccd;
}
std::uint64_t hash(std::string_view text) {
  return std::hash<std::string_view>{}(text);
}

constexpr int deepest = 1000;  // what is nested deeper doesn't show: the stack would overflow

// One after the other, for the same reason.
void drop(std::vector<Element> elements) {
  while (!elements.empty()) {
    const Element last = std::move(elements.back());
    elements.pop_back();
    // Someone else still holds this element, so its children must stay in it.
    if (last.shared().use_count() > 1) continue;
    // The children move out before `last` is destroyed, so its destructor finds none to descend
    // into.
    for (Element& child : last.node().children) elements.push_back(std::move(child));
  }
}

}  // namespace

Window::Window(App& app, const WindowOptions& options)
    : app_(app), size_(options.size), platform_(app.platform().open_window(options, *this)) {
  app.add_window(*this);
}

Window::~Window() {
  app_.remove_window(*this);
}

// The app becomes the owner, and the window is destroyed when the app lets go of it, not
// necessarily here.
void CloseWindow::operator()(Window* window) const {
  window->app().close_window(std::unique_ptr<Window>(window));
}

void Window::set_root(View root) {
  root_view_ = std::move(root);
  root_.reset();
  redraw();
}

void Window::redraw() {
  // One request is enough until draw() clears the flag. A new window starts dirty, so its first
  // frame isn't asked for here.
  if (dirty_) return;
  dirty_ = true;
  platform_->request_frame();
}

std::function<void()> Window::redrawer() {
  return [this, alive = std::weak_ptr(alive_)] {
    if (alive.lock()) redraw();
  };
}

void Window::next_frame() {
  // Makes render_view() forget the version it rendered, so the view doesn't pass for unchanged in
  // the next frame.
  if (rendering_) rendering_->again = true;
  animating_ = true;
}

void Window::entity_changed(const EntityCell& cell) {
  if (views_.contains(&cell)) redraw();
}

void Window::resized(Size size) {
  if (size == size_) return;
  size_ = size;
  // Views may have read size(), which no entity's version tells of.
  render_all_ = true;
  redraw();
  bounds_changed_.call(app_);
}

void Window::activated() {
  render_all_ = true;
  redraw();
  activation_.call(app_);
}

Window::State& Window::state_slot(const std::string& name, std::type_index type) {
  // The type is part of the key, so one name can serve entities of two types. Must be called while
  // a view renders, as `rendering_` is null otherwise.
  const std::string key = name + '\n' + type.name();
  rendering_->used.push_back(key);
  return rendering_->states[key];
}

std::function<void(App&)> Window::view_notifier() {
  return [weak = std::weak_ptr(rendering_->cell)](App& app) {
    if (const auto cell = weak.lock()) app.notify_cell(cell);
  };
}

TextStyle Window::base_style() const {
  TextStyle style;
  if (app_.has_global<Theme>()) style.color = theme_of(app_).text;
  return style;
}

std::vector<Rect> Window::draw() {
  if (!dirty_ || !root_view_.cell) return {};
  const App::Update scope(app_);
  // Cleared before rendering, so a redraw() from within this frame asks for another one.
  dirty_ = animating_ = false;
  frame_++;
  frame_time_ = app_.now();
  if (!root_) {
    root_.emplace();
    root_->node().view = std::make_unique<View>(root_view_);
  }
  Node above;  // the window itself
  prepare_child(above, *root_, 0, base_style(), 1);
  render_all_ = false;
  // `above` ends with this function, so the root must not keep pointing to it.
  root_->node().parent = nullptr;
  lay_out(root_->node(), Space::exactly(size_.width), Space::exactly(size_.height), true, *this);
  root_->node().frame = {0, 0, size_.width, size_.height};

  if (std::exchange(scrolls_to_focused_, false)) scroll_to_focused();

  std::swap(scene_, previous_);
  paint_all();
  // The layout may have put something else under the pointer; a changed hover look needs a second
  // painting.
  if (update_hover()) paint_all();
  std::erase_if(views_, [&](const auto& view) { return view.second.frame != frame_; });
  std::erase_if(animations_, [&](const auto& animation) { return animation.second.second != frame_; });
  std::erase_if(scrolls_, [&](const auto& scroll) { return scroll.second.frame != frame_; });
  if (animating_) redraw();
  std::vector<Rect> changed = damage(previous_, scene_);
  const auto shows_input = [&](const Rect& rect) { return rect.intersects(input_->element_bounds()); };
  // The exchange stands first so that it runs whatever the damage is; behind the `||` it could be
  // skipped.
  if (input_ &&
      (std::exchange(input_focus_, focused_) != focused_ || std::ranges::any_of(changed, shows_input)))
    platform_->input_changed();
  return changed;
}

// Puts the view's current elements in place of `child` and returns true when the layout around
// them must be computed again. The old elements are reused as long as neither the view's version
// nor the globals have changed.
bool Window::render_view(Element& child) {
  const View view = *child.node().view;
  const auto render = [&](ViewSlot& slot) {
    ViewSlot* const before = std::exchange(rendering_, &slot);
    Element root = view.render(*this);
    rendering_ = before;
    // A node holds one view. If the rendered root is a view itself, it gets a box around it, or
    // the next line would overwrite it.
    if (root.node().view) root = Element().child(root);
    root.node().view = std::make_unique<View>(view);
    return root;
  };
  ViewSlot& slot = views_[view.cell.get()];
  // Drawn a second time in one frame: the elements can't stand in two places.
  if (slot.frame == frame_ && slot.root && slot.root->shared() != child.shared()) {
    ViewSlot apart{view.cell};
    child = render(apart);
    return true;
  }
  slot.frame = frame_;
  slot.cell = view.cell;
  if (slot.root && !render_all_ && slot.version == view.cell->version &&
      slot.globals == app_.globals_version()) {
    // A parent that rendered anew brings a fresh placeholder, which is exchanged for the elements
    // kept here.
    const bool moved = slot.root->shared() != child.shared();
    if (moved) child = *slot.root;
    return moved;
  }
  // Noted before rendering: a change made during the render leaves the slot behind, and the view
  // renders again.
  slot.version = view.cell->version;
  slot.globals = app_.globals_version();
  slot.used.clear();
  slot.again = false;
  const Element root = render(slot);
  if (slot.again) slot.version = 0;
  std::erase_if(slot.states, [&](const auto& state) { return !contains(slot.used, state.first); });
  // Both are compared with the old root, so they must come before `child` and `slot.root` are
  // replaced.
  const bool stayed = slot.root && slot.root->shared() == child.shared();
  const bool kept = slot.root && keep_layout(root.node(), slot.root->node());
  slot.root = child = root;
  return !kept || !stayed;
}

bool Window::prepare_child(Node& parent, Element& child, std::size_t index, const TextStyle& style,
                           std::uint64_t id_path) {
  bool changed = child.node().view && render_view(child);
  Node& node = child.node();
  node.parent = &parent;
  node.depth = parent.depth + 1;
  if (node.depth >= deepest) drop(std::move(node.children));
  // A named element's path builds on the nearest named ancestor, so its state survives new
  // siblings or boxes around it. An unnamed one depends on its position.
  node.path = node.id.empty() ? mix(parent.path, index + 1) : mix(id_path, hash(node.id));
  if (node.animated) changed |= animate(child, id_path);
  changed |= prepare(node, style, node.id.empty() ? id_path : node.path);
  return changed;
}

bool Window::prepare(Node& node, const TextStyle& inherited, std::uint64_t id_path) {
  bool changed = false;
  if (node.text.set == 0 && node.children.empty()) {
    changed = node.content && node.content->prepare(inherited, *this);
  } else {
    const TextStyle style = node.text.applied_to(inherited);
    if (node.content) changed = node.content->prepare(style, *this);
    for (std::size_t i = 0; i < node.children.size(); i++) {
      // `|=` doesn't stop at the first change: every child must be prepared.
      changed |= prepare_child(node, node.children[i], i, style, id_path);
    }
  }
  if (changed) node.forget_layout();
  return changed;
}

void Window::adopt(Node& parent, Element& child, std::size_t index, const TextStyle& style) {
  prepare_child(parent, child, index, style, parent.path);
}

bool Window::animate(Element& element, std::uint64_t id_path) {
  Node& node = element.node();
  const Animation& animation = node.animated->animation;
  auto& [start, last] = animations_[mix(id_path, hash(animation.id))];
  // Frames count from 1, so 0 means a new entry.
  if (last == 0) start = frame_time_;
  last = frame_;
  // With a delay of 100 and a duration of 200, 150 ms after the start give t = 0.25. During the
  // delay t is negative and is clamped to 0 below.
  double t = (frame_time_ - start - animation.delay) / animation.duration;
  const LayoutStyle before = node.layout;
  // The step changes the node itself, so each frame starts from the untouched styles; otherwise
  // the changes would add up.
  node.layout = node.animated->layout;
  node.paint = node.animated->paint;
  if (app_.reduced_motion) {
    if (animation.repeat) return before != node.layout;
    t = 1;
  }
  // Keeps the fraction, also below zero: -0.25 becomes 0.75. It stays under 1, so a repeating
  // animation keeps asking for frames.
  if (animation.repeat) t -= std::floor(t);
  if (t < 1) animating_ = true;
  const float progress = static_cast<float>(std::clamp(t, 0.0, 1.0));
  animation.step(element, animation.easing ? animation.easing(progress) : progress);
  return before != node.layout;
}

ScrollHandle Window::scroll_of(const Node& node) {
  if (node.extras && node.extras->scroll) return *node.extras->scroll;
  // Two boxes of one name have the same path.
  std::uint64_t path = node.path;
  while (scrolls_[path].frame == frame_ && scrolls_[path].node != &node) path = mix(path, 1);
  Scroll& scroll = scrolls_[path];
  // Without this mark draw() would drop the offset. Between frames, wheel() finds the same entry
  // again by its node.
  scroll.frame = frame_;
  scroll.node = &node;
  return scroll.handle;
}

}  // namespace tarv::ui
