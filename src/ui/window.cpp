#include "src/ui/window.h"

#include "src/ui/layout.h"
#include "src/ui/painter.h"
#include "src/ui/theme.h"

namespace tarv::ui {

namespace {

std::uint64_t mix(std::uint64_t path, std::uint64_t part) {
  return (path ^ (part + 0x9e3779b97f4a7c15 + (path << 6) + (path >> 2))) * 0xff51afd7ed558ccd;
}
std::uint64_t hash(std::string_view text) {
  return std::hash<std::string_view>{}(text);
}

constexpr double tooltip_delay = 500;
constexpr int deepest = 1000;  // what is nested deeper doesn't show: the stack would overflow

// One after the other, for the same reason.
void drop(std::vector<Element> elements) {
  while (!elements.empty()) {
    const Element last = std::move(elements.back());
    elements.pop_back();
    if (last.shared().use_count() > 1) continue;
    for (Element& child : last.node().children) elements.push_back(std::move(child));
  }
}

// The offset nearest to the present one that shows an item.
Point showing(Rect item, Point offset, Rect viewport) {
  const auto settle = [](float now, float start, float end, float room) {
    return std::clamp(now, room - end, std::max(-start, room - end));
  };
  return {settle(offset.x, item.x, item.right(), viewport.width),
          settle(offset.y, item.y, item.bottom(), viewport.height)};
}

}  // namespace

Window::Window(App& app, const WindowOptions& options)
    : app_(app), size_(options.size), platform_(app.platform().open_window(options, *this)) {
  app.add_window(*this);
}

Window::~Window() {
  app_.remove_window(*this);
}

void CloseWindow::operator()(Window* window) const {
  window->app().close_window(std::unique_ptr<Window>(window));
}

void Window::set_root(View root) {
  root_view_ = std::move(root);
  root_.reset();
  redraw();
}

void Window::redraw() {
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
  if (rendering_) rendering_->again = true;
  animating_ = true;
}

void Window::entity_changed(const EntityCell& cell) {
  if (views_.contains(&cell)) redraw();
}

void Window::resized(Size size) {
  if (size == size_) return;
  size_ = size;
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
  root_->node().parent = nullptr;
  lay_out(root_->node(), Space::exactly(size_.width), Space::exactly(size_.height), true, *this);
  root_->node().frame = {0, 0, size_.width, size_.height};

  if (std::exchange(scrolls_to_focused_, false)) scroll_to_focused();

  std::swap(scene_, previous_);
  paint_all();
  if (update_hover()) paint_all();
  std::erase_if(views_, [&](const auto& view) { return view.second.frame != frame_; });
  std::erase_if(animations_, [&](const auto& animation) { return animation.second.second != frame_; });
  std::erase_if(scrolls_, [&](const auto& scroll) { return scroll.second.frame != frame_; });
  if (animating_) redraw();
  std::vector<Rect> changed = damage(previous_, scene_);
  const auto shows_input = [&](const Rect& rect) { return rect.intersects(input_->element_bounds()); };
  if (input_ &&
      (std::exchange(input_focus_, focused_) != focused_ || std::ranges::any_of(changed, shows_input)))
    platform_->input_changed();
  return changed;
}

bool Window::render_view(Element& child) {
  const View view = *child.node().view;
  const auto render = [&](ViewSlot& slot) {
    ViewSlot* const before = std::exchange(rendering_, &slot);
    Element root = view.render(*this);
    rendering_ = before;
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
    const bool moved = slot.root->shared() != child.shared();
    if (moved) child = *slot.root;
    return moved;
  }
  slot.version = view.cell->version;
  slot.globals = app_.globals_version();
  slot.used.clear();
  slot.again = false;
  const Element root = render(slot);
  if (slot.again) slot.version = 0;
  std::erase_if(slot.states, [&](const auto& state) { return !contains(slot.used, state.first); });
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
  if (last == 0) start = frame_time_;
  last = frame_;
  double t = (frame_time_ - start - animation.delay) / animation.duration;
  const LayoutStyle before = node.layout;
  node.layout = node.animated->layout;
  node.paint = node.animated->paint;
  if (app_.reduced_motion) {
    if (animation.repeat) return before != node.layout;
    t = 1;
  }
  if (animation.repeat) t -= std::floor(t);
  if (t < 1) animating_ = true;
  const float progress = static_cast<float>(std::clamp(t, 0.0, 1.0));
  animation.step(element, animation.easing ? animation.easing(progress) : progress);
  return before != node.layout;
}

void Window::paint_all() {
  scene_.clear(size_);
  hits_.clear();
  layers_.clear();
  captures_.clear();
  input_ = nullptr;
  Painter painter(scene_);
  const Color color = base_style().color;
  paint(*root_, {0, 0}, color, painter);
  while (!layers_.empty()) {
    const auto next = std::ranges::min_element(layers_, {}, &Layer::order);
    Layer layer = *next;
    layers_.erase(next);
    paint_layer(std::move(layer), painter);
  }
  paint_tooltip(painter);
}

void Window::paint_layer(Layer layer, Painter& painter) {
  const auto saved = painter.save();
  painter.unclip();
  painter.set_opacity(layer.opacity);
  const Extras& extras = *layer.element.node().extras;
  if (extras.anchor) {
    Rect& at = layer.bounds;
    if (extras.anchor_point) at.x = extras.anchor_point->x, at.y = extras.anchor_point->y;
    if (*extras.anchor == Corner::top_right || *extras.anchor == Corner::bottom_right) at.x -= at.width;
    if (*extras.anchor == Corner::bottom_left || *extras.anchor == Corner::bottom_right) at.y -= at.height;
    at.x = std::max(edge, std::min(at.x, size_.width - edge - at.width));
    at.y = std::max(edge, std::min(at.y, size_.height - edge - at.height));
  }
  paint_node(layer.element, layer.bounds, layer.color, painter);
}

void Window::paint(const Element& element, Point origin, Color color, Painter& painter) {
  const Node& node = element.node();
  const Rect bounds = node.frame.moved(origin);
  if (node.extras && node.extras->layer > 0) {
    layers_.push_back({element, bounds, painter.opacity(), color, node.extras->layer});
  } else {
    paint_node(element, bounds, color, painter);
  }
}

Rect Window::inner(const Node& node, Rect bounds) {
  const Edges &p = node.layout.padding, &b = node.layout.border;
  return {bounds.x + p.left + b.left, bounds.y + p.top + b.top,
          std::max(0.0F, bounds.width - p.left - p.right - b.left - b.right),
          std::max(0.0F, bounds.height - p.top - p.bottom - b.top - b.bottom)};
}

void Window::paint_node(const Element& element, Rect bounds, Color color, Painter& painter) {
  Node& node = element.node();
  node.bounds = bounds;
  const bool clips =
      node.layout.overflow_x != Overflow::visible || node.layout.overflow_y != Overflow::visible;
  if ((clips || node.children.empty()) && !bounds.intersects(painter.visible())) return;

  const Extras* extras = node.extras.get();
  const PaintStyle& style = node.paint;
  Fill fill = style.fill;
  float opacity = style.opacity;
  bool hidden = style.hidden;
  if (node.text.set & TextOverrides::color) color = node.text.values.color;
  if (extras && (extras->hover_style || extras->group_hover_style)) {
    const auto apply = [&](const HoverStyle& hover) {
      if (hover.fill) fill = *hover.fill;
      if (hover.color) color = *hover.color;
      if (hover.opacity) opacity = *hover.opacity;
      if (hover.hidden) hidden = *hover.hidden;
    };
    if (extras->group_hover_style) {
      const Node* group = node.parent;
      while (group && !(group->extras && group->extras->group == extras->hover_group)) group = group->parent;
      if (group && group->hovered) apply(*extras->group_hover_style);
    }
    if (extras->hover_style && node.hovered) apply(*extras->hover_style);
  }
  if (hidden) return;

  const auto saved = painter.save();
  if (opacity != 1) painter.fade(opacity);
  if (!node.id.empty()) painter.set_owner(node.id);
  const bool scrolls =
      node.layout.overflow_x == Overflow::scroll || node.layout.overflow_y == Overflow::scroll;
  if (extras || scrolls || style.cursor != Cursor::inherit)
    hits_.push_back({&node, bounds.intersection(painter.visible())});

  const Edges& border = node.layout.border;
  if (fill.is_visible() || border != Edges{})
    painter.quad(bounds, fill, {style.radius, border, style.border_color});
  if (clips) {
    painter.clip({bounds.x + border.left, bounds.y + border.top, bounds.width - border.left - border.right,
                  bounds.height - border.top - border.bottom},
                 std::max(0.0F, style.radius[0] - border.left));
  }
  Point origin = bounds.origin();
  if (node.content) {
    const Rect box = inner(node, bounds);
    node.content->place(node, box, *this);
    // Its own text keeps the hover colour.
    if (const auto shown = painter.visible(); box.intersects(shown)) {
      text_color_ = color;
      node.content->paint(box, painter, *this);
    }
  }
  if (scrolls) {
    settle_scroll(node, bounds);
    origin = origin + scroll_of(node).offset();
  }
  for (const Element& child : node.children) paint(child, origin, color, painter);
}

ScrollHandle Window::scroll_of(const Node& node) {
  if (node.extras && node.extras->scroll) return *node.extras->scroll;
  // Two boxes of one name have the same path.
  std::uint64_t path = node.path;
  while (scrolls_[path].frame == frame_ && scrolls_[path].node != &node) path = mix(path, 1);
  Scroll& scroll = scrolls_[path];
  scroll.frame = frame_;
  scroll.node = &node;
  return scroll.handle;
}

void Window::scroll_to_focused() {
  const Node* node = focused_node();
  Rect place = node->frame;
  for (const Node* box = node->parent; box; box = box->parent) {
    if (box->layout.overflow_x == Overflow::scroll || box->layout.overflow_y == Overflow::scroll) {
      ScrollHandle::State& scroll = scroll_of(*box).state();
      scroll.offset = showing(place, scroll.offset, box->frame);
      place = place.moved(scroll.offset);
    }
    place = place.moved(box->frame.origin());
  }
}

void Window::settle_scroll(Node& node, Rect viewport) {
  const ScrollHandle handle = scroll_of(node);
  ScrollHandle::State& state = handle.state();
  state.viewport = viewport;
  state.max_offset = {
      node.layout.overflow_x == Overflow::scroll ? std::max(0.0F, node.content_size.width - viewport.width)
                                                 : 0,
      node.layout.overflow_y == Overflow::scroll ? std::max(0.0F, node.content_size.height - viewport.height)
                                                 : 0};
  if (std::exchange(state.to_end, false)) {
    state.offset = {node.layout.overflow_x == Overflow::scroll ? -state.max_offset.width : 0,
                    -state.max_offset.height};
  }
  if (const auto index = std::exchange(state.reveal, std::nullopt); index && *index < node.children.size()) {
    state.offset = showing(node.children[*index].node().frame, state.offset, viewport);
  }
  handle.set_offset(state.offset);
}

void Window::paint_tooltip(Painter& painter) {
  if (tooltip_ == 0 || frame_time_ - tooltip_since_ < tooltip_delay) return;
  const auto hit = std::ranges::find_if(hits_, [&](const Hit& h) { return h.node->path == tooltip_; });
  if (hit == hits_.end() || !hit->node->extras->tooltip) return;
  if (!tooltip_element_) tooltip_element_ = hit->node->extras->tooltip();
  const TextStyle style = base_style();
  Node above;
  prepare_child(above, *tooltip_element_, 0, style, 2);
  Node& node = tooltip_element_->node();
  node.parent = nullptr;
  const Size size = lay_out_alone(node, Space::up_to(360), Space::up_to(size_.height - 2 * edge), *this);
  const Rect near = hit->bounds;
  Rect bounds{near.center().x - size.width / 2, near.bottom() + 6, size.width, size.height};
  if (bounds.bottom() > size_.height - edge) bounds.y = near.y - 6 - size.height;
  bounds.x = std::max(edge, std::min(bounds.x, size_.width - edge - size.width));
  const auto saved = painter.save();
  painter.unclip();
  paint_node(*tooltip_element_, bounds, style.color, painter);
}

}  // namespace tarv::ui
