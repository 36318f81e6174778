// How a window paints its elements, scrolls them and shows layers and tooltips above.
#include "src/ui/layout.h"
#include "src/ui/painter.h"
#include "src/ui/theme.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {

// Holds an element's own style with hover styles laid over it. The node keeps its plain style, so
// nothing has to be undone when the pointer leaves.
struct Look {
  Fill fill;
  Color color;  // of texts, also within
  float opacity;
  bool hidden;
};

// As the element's styles say, and where the pointer is.
Look look_of(const Node& node, Color inherited) {
  const bool is_colored = node.text.set & TextOverrides::color;
  Look out{node.paint.fill, is_colored ? node.text.values.color : inherited, node.paint.opacity,
           node.paint.hidden};
  const Extras* extras = node.extras.get();
  if (!extras) return out;
  const auto apply = [&](const HoverStyle& hover) {
    if (hover.fill) out.fill = *hover.fill;
    if (hover.color) out.color = *hover.color;
    if (hover.opacity) out.opacity = *hover.opacity;
    if (hover.hidden) out.hidden = *hover.hidden;
  };
  if (extras->group_hover_style) {
    // Starts at the parent, so an element is not its own group, and the nearest ancestor of that
    // name counts.
    const Node* group = node.parent;
    while (group && !(group->extras && group->extras->group == extras->hover_group)) group = group->parent;
    if (group && group->hovered) apply(*extras->group_hover_style);
  }
  // Applied after the group's style, so its own wins: a group opacity of 0.5 and an own one of 1
  // give 1.
  if (extras->hover_style && node.hovered) apply(*extras->hover_style);
  return out;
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

// Starts from nothing each time. The tooltip comes last because it looks up its element in the
// hits left by the tree and the layers.
void Window::paint_all() {
  scene_.clear(size_);
  hits_.clear();
  layers_.clear();
  captures_.clear();
  input_ = nullptr;
  Painter painter(scene_);
  const Color color = base_style().color;
  paint(*root_, {0, 0}, color, painter);
  // Painting a layer may queue more, so the smallest order is sought anew. With 1 and 2 waiting,
  // an order 1 found inside the first still goes before the 2.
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
    // Says where the chosen corner goes. A 100 by 100 box with bottom_right at (50, 50) starts at
    // (-50, -50) and is then moved in to edge.
    if (extras.anchor_point) at.x = extras.anchor_point->x, at.y = extras.anchor_point->y;
    if (*extras.anchor == Corner::top_right || *extras.anchor == Corner::bottom_right) at.x -= at.width;
    if (*extras.anchor == Corner::bottom_left || *extras.anchor == Corner::bottom_right) at.y -= at.height;
    // max is outermost, so a box wider than the window keeps its left side in view.
    at.x = std::max(edge, std::min(at.x, size_.width - edge - at.width));
    at.y = std::max(edge, std::min(at.y, size_.height - edge - at.height));
  }
  // Not paint, which would see the layer order and queue the element again without end.
  paint_node(layer.element, layer.bounds, layer.color, painter);
}

// Frames are relative to the parent, so origin carries its place, scrolling included. A queued
// layer takes colour and opacity along, as the painter will have moved on by then.
void Window::paint(const Element& element, Point origin, Color color, Painter& painter) {
  const Node& node = element.node();
  const Rect bounds = node.frame.moved(origin);
  if (node.extras && node.extras->layer > 0) {
    layers_.push_back({element, bounds, painter.opacity(), color, node.extras->layer});
  } else {
    paint_node(element, bounds, color, painter);
  }
}

// Stops at zero where padding and border take more than there is: a width of 20 with 15 on both
// sides gives 0, not -10.
Rect Window::inner(const Node& node, Rect bounds) {
  const Edges &p = node.layout.padding, &b = node.layout.border;
  return {bounds.x + p.left + b.left, bounds.y + p.top + b.top,
          std::max(0.0F, bounds.width - p.left - p.right - b.left - b.right),
          std::max(0.0F, bounds.height - p.top - p.bottom - b.top - b.bottom)};
}

void Window::paint_node(const Element& element, Rect bounds, Color color, Painter& painter) {
  Node& node = element.node();
  // Set before the returns below, so an element out of view still gets its present bounds.
  node.bounds = bounds;
  const bool clips = node.layout.clips();
  // Children may stick out of a box that does not clip, so such a box goes on even when it is out
  // of view itself. Layers inside a skipped box are not queued.
  if ((clips || node.children.empty()) && !bounds.intersects(painter.visible())) return;

  const PaintStyle& style = node.paint;
  const Look look = look_of(node, color);
  if (look.hidden) return;

  const auto saved = painter.save();
  if (look.opacity != 1) painter.fade(look.opacity);
  if (!node.id.empty()) painter.set_owner(node.id);
  const bool scrolls = node.layout.scrolls();
  // Added before the children are visited, so hits_ has an outer element ahead of those inside it.
  if (node.extras || scrolls || style.cursor != Cursor::inherit)
    hits_.push_back({&node, bounds.intersection(painter.visible())});

  const Edges& border = node.layout.border;
  if (look.fill.is_visible() || border != Edges{})
    painter.quad(bounds, look.fill, {style.radius, border, style.border_color});
  // Comes after the quad, so the border is not cut. A radius of 8 with a left border of 2 leaves 6
  // for the clip.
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
      text_color_ = look.color;
      node.content->paint(box, painter, *this);
    }
  }
  if (scrolls) {
    // Must come before the offset is read, so that the children are painted at the settled one in
    // this same frame.
    settle_scroll(node, bounds);
    origin = origin + scroll_of(node).offset();
  }
  for (const Element& child : node.children) paint(child, origin, look.color, painter);
  // Text shows its caret; what the keyboard would click shows a ring.
  if (focused_ && node.extras && focused_ == FocusHandle::of(node.path) && focus_of(node) == focused_)
    painter.quad(bounds, {}, {style.radius, Edges{2, 2, 2, 2}, theme_of(app_).accent_2});
}

// Goes from the inside out, and needs a focused node. Adding a box's offset and origin makes place
// relative to the next parent: y 300 with offset -120 in a box at y 40 becomes 220.
void Window::scroll_to_focused() {
  const Node* node = focused_node();
  Rect place = node->frame;
  for (const Node* box = node->parent; box; box = box->parent) {
    if (box->layout.scrolls()) {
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
  // A request is used up here. It needs the limits just set: content 500 high in a viewport of 200
  // goes to -300.
  if (std::exchange(state.to_end, false)) {
    state.offset = {node.layout.overflow_x == Overflow::scroll ? -state.max_offset.width : 0,
                    -state.max_offset.height};
  }
  // Comes after to_end and so has the last word. An index past the children is dropped, not kept
  // for later.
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
  // The local above ends with this call, so the node must not keep it as its parent; walks such as
  // the one in look_of stop at null.
  node.parent = nullptr;
  const Size size = lay_out_alone(node, Space::up_to(360), Space::up_to(size_.height - 2 * edge), *this);
  const Rect near = hit->bounds;
  Rect bounds{near.center().x - size.width / 2, near.bottom() + 6, size.width, size.height};
  // Moves above the element if there is no room below. With a window 600 high, edge 8 and the
  // element at 560 to 580, a tooltip 30 high would end at 616, so it starts at 524.
  if (bounds.bottom() > size_.height - edge) bounds.y = near.y - 6 - size.height;
  bounds.x = std::max(edge, std::min(bounds.x, size_.width - edge - size.width));
  const auto saved = painter.save();
  painter.unclip();
  paint_node(*tooltip_element_, bounds, style.color, painter);
}

}  // namespace tarv::ui
