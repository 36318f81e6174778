/*
 * Sizes and places a tree of nodes by the rules of flexible boxes. lay_out() either measures a
 * node or, when both sizes are exact, places its children, and remembers results in the node. For
 * a node with children it runs a Flex, which gathers items, breaks them into lines, settles the
 * main axis, then the cross axis, and calls lay_out() again for the children. Frames are relative
 * to the corner of the parent's border box. lay_out_alone() is the entry for a node whose own size
 * has no parent to apply it.
 */
#include "src/ui/layout.h"

#include <memory_resource>

#include "src/ui/window.h"

namespace tarv::ui {

namespace {

constexpr float unbounded = std::numeric_limits<float>::infinity();

// One axis of a style, so that rows and columns share their code.
struct Axis {
  // True for the horizontal axis. The arrays of lengths go top, right, bottom, left, hence the
  // indices 3 and 1 for it, and 0 and 2 for the vertical one.
  bool x;
  float of(Size s) const { return x ? s.width : s.height; }
  const Length& size(const LayoutStyle& s) const { return x ? s.width : s.height; }
  const Length& min(const LayoutStyle& s) const { return x ? s.min_width : s.min_height; }
  const Length& max(const LayoutStyle& s) const { return x ? s.max_width : s.max_height; }
  const Length& before(const std::array<Length, 4>& e) const { return x ? e[3] : e[0]; }
  const Length& after(const std::array<Length, 4>& e) const { return x ? e[1] : e[2]; }
  float before(const Edges& e) const { return x ? e.left : e.top; }
  float after(const Edges& e) const { return x ? e.right : e.bottom; }
  float frame(const LayoutStyle& s) const {
    return before(s.padding) + after(s.padding) + before(s.border) + after(s.border);
  }
  Overflow overflow(const LayoutStyle& s) const { return x ? s.overflow_x : s.overflow_y; }
  Axis other() const { return {!x}; }
  // The minimum comes after the maximum and so wins: with at most 50 and at least 80, a value of
  // 60 becomes 80. Padding and border come last, as a border box can't be smaller than them.
  float clamp(const LayoutStyle& s, float value, float whole) const {
    if (const auto most = max(s).resolve(whole)) value = std::min(value, *most);
    if (const auto least = min(s).resolve(whole)) value = std::max(value, *least);
    return std::max(value, frame(s));
  }
};

// Sizes are border boxes, margins are the sum of both sides with auto counted as 0. The node
// belongs to the tree; it must outlive the run.
struct Item {
  Node* node;
  float basis = 0;  // border box, along the main axis
  float main = 0, cross = 0;
  float margin_main = 0, margin_cross = 0;
  bool frozen = false;
};

// A range of items by index. It holds at least one item, which gaps() relies on when it subtracts
// 1 from the unsigned count.
struct Line {
  std::size_t first, count;
  float cross = 0;
};

class Flex {
 public:
  Flex(Node& node, Space width, Space height, Window& window)
      : node_(node),
        style_(node.layout),
        window_(window),
        main_{style_.direction == Direction::row},
        cross_(main_.other()) {
    const Space main = main_.x ? width : height, cross = main_.x ? height : width;
    // The given space is for the border box, while the rest of the class counts inside it: 100
    // with a padding of 4 and a border of 1 on both sides leaves 90.
    space_main_ = {std::max(0.0F, main.value - main_.frame(style_)), main.exact};
    space_cross_ = {std::max(0.0F, cross.value - cross_.frame(style_)), cross.exact};
    // What scrolls is as long as it wants to be.
    scrolls_main_ = main_.overflow(style_) == Overflow::scroll;
    // Without an exact size the children may be as long as they like across, too.
    if (cross_.overflow(style_) == Overflow::scroll && !space_cross_.exact) space_cross_.value = unbounded;
    // A mere upper limit is no base for percents, so the whole stays unbounded then.
    if (main.exact) whole_main_ = space_main_.value;
    if (cross.exact) whole_cross_ = space_cross_.value;
  }

  // The main axis must be settled before the cross axis, because the height of a text depends on
  // the width it gets. Placing needs both; lay_out() asks for it with exact sizes alone.
  Size run(bool place) {
    collect();
    break_lines();
    for (const Line& line : lines_) resolve_main(line);
    if (!space_main_.exact) size_main_ = std::max(size_main_, least_main());
    resolve_cross();
    if (place) place_all();
    return size_of(size_main_ + main_.frame(style_), size_cross_ + cross_.frame(style_));
  }

 private:
  Align align_of(const Node& child) const {
    return child.layout.align_self == Align::inherit ? style_.align : child.layout.align_self;
  }
  // Auto margins count as nothing here and get their share of the free space in place_line().
  float px(const Length& margin) const { return margin.resolve(whole_main_).value_or(0); }
  Size size_of(float main, float cross) const { return main_.x ? Size{main, cross} : Size{cross, main}; }

  // Measures without placing, so the child's frame stays untouched. Main and cross are turned back
  // into width and height here.
  Size measure(Node& child, Space main, Space cross) const {
    return lay_out(child, main_.x ? main : cross, main_.x ? cross : main, false, window_);
  }

  // The cross space that a child is measured in, and its size when that is settled.
  Space cross_space(const Node& child, float margin) const {
    const LayoutStyle& s = child.layout;
    // The child's own size comes first. Otherwise it gets the room left by its margins, which is
    // exact if the child is stretched in a box of known size that doesn't wrap; with wrapping, the
    // line's size is not known yet.
    if (const auto size = cross_.size(s).resolve(whole_cross_))
      return Space::exactly(cross_.clamp(s, *size, whole_cross_));
    const bool auto_margins = cross_.before(s.margin).is_auto() || cross_.after(s.margin).is_auto();
    const float room = cross_.clamp(s, std::max(0.0F, space_cross_.value - margin), whole_cross_);
    const bool stretched =
        space_cross_.exact && !style_.wrap && align_of(child) == Align::stretch && !auto_margins;
    return {room, stretched};
  }

  void collect() {
    // Reserved at once, as the memory resource below doesn't reuse what a growing vector gives
    // back.
    items_.reserve(node_.children.size());
    for (const Element& element : node_.children) {
      Node& child = element.node();
      if (child.is_out_of_flow()) continue;
      const LayoutStyle& s = child.layout;
      Item item{&child};
      item.margin_main = px(main_.before(s.margin)) + px(main_.after(s.margin));
      item.margin_cross = px(cross_.before(s.margin)) + px(cross_.after(s.margin));
      // The starting size is the basis if there is one, else the width or height, else the length
      // of the content with unbounded room.
      auto basis = s.basis.resolve(whole_main_);
      if (!basis) basis = main_.size(s).resolve(whole_main_);
      if (!basis)
        basis = main_.of(measure(child, Space::up_to(unbounded), cross_space(child, item.margin_cross)));
      item.basis = *basis;
      // The basis itself stays unclamped, since growing and shrinking start from it.
      item.main = main_.clamp(s, *basis, whole_main_);
      items_.push_back(item);
    }
  }

  void break_lines() {
    float used = 0;
    for (std::size_t i = 0; i < items_.size(); i++) {
      const float size = items_[i].main + items_[i].margin_main;
      // The first item opens a line however long it is. In a space of 100 with a gap of 10, items
      // of 45 go two to a line, as 45 + 10 + 45 = 100 fits; the 0.01 keeps rounding from breaking
      // such a line.
      if (lines_.empty() || (style_.wrap && used + style_.gap + size > space_main_.value + 0.01F)) {
        lines_.push_back({i, 0});
        used = size;
      } else {
        used += style_.gap + size;
      }
      lines_.back().count++;
      widest_ = std::max(widest_, used);
    }
    // Without an exact size the box is as long as its content, when there is room.
    size_main_ = space_main_.exact ? space_main_.value
                 : scrolls_main_   ? widest_
                                   : std::min(widest_, std::max(space_main_.value, 0.0F));
  }

  std::span<Item> items_of(const Line& line) { return std::span(items_).subspan(line.first, line.count); }
  float gaps(const Line& line) const { return style_.gap * static_cast<float>(line.count - 1); }
  float length_of(const Line& line) {
    float length = gaps(line);
    for (const Item& item : items_of(line)) length += item.main + item.margin_main;
    return length;
  }

  // The smallest size that the content can bear.
  float least(Item& item) {
    const LayoutStyle& s = item.node->layout;
    if (const auto least = main_.min(s).resolve(whole_main_)) return *least;
    // What clips or scrolls its content can shrink down to its padding and border.
    if (main_.overflow(s) != Overflow::visible) return main_.frame(s);
    const auto fixed = main_.size(s).resolve(whole_main_);
    // A row asks for the narrowest width by offering none; a column asks for the full height. A
    // fixed size caps the answer below.
    const float content = main_.of(measure(*item.node, Space::up_to(main_.x ? 0 : unbounded),
                                           cross_space(*item.node, item.margin_cross)));
    return fixed ? std::min(*fixed, content) : content;
  }

  void resolve_main(const Line& line) {
    const auto items = items_of(line);
    const float length = length_of(line);
    const bool growing = length < size_main_;
    // Items grow just into an exact size, and don't shrink in a box that scrolls along this axis.
    if (growing ? !space_main_.exact : scrolls_main_ || length <= size_main_ + 0.01F) return;
    // Items that hit a limit are settled; the others share what is left.
    for (std::size_t round = 0; round <= items.size(); round++) {
      // Two items of basis 50 and grow 1 in 300 leave 200 free, so both want 150. If the second
      // may have at most 80, it is frozen there; the next round has 300 - 50 - 80 = 170 free, and
      // the first becomes 220.
      float free = size_main_ - gaps(line), factors = 0;
      for (Item& item : items) {
        const LayoutStyle& s = item.node->layout;
        // Shrinking is weighted by the basis, so long items give up more: 200 and 100 in a space
        // of 240 lose 40 and 20 and become 160 and 80.
        const float factor = growing ? s.grow : s.shrink * item.basis;
        if (factor <= 0) item.frozen = true;
        free -= item.margin_main + (item.frozen ? item.main : item.basis);
        if (!item.frozen) factors += factor;
      }
      if (factors <= 0) return;
      bool settled = true;
      for (Item& item : items) {
        if (item.frozen) continue;
        const LayoutStyle& s = item.node->layout;
        // Grow factors that add up to less than 1 fill just that part: a single item with 0.5
        // takes half of the free space.
        const float factor = growing ? s.grow / std::max(factors, 1.0F) : s.shrink * item.basis / factors;
        const float wanted = item.basis + free * factor;
        float got = main_.clamp(s, wanted, whole_main_);
        // Without a minimum of its own an item stops at what its content can bear, but isn't
        // pushed above its basis by that.
        if (!growing && main_.min(s).is_auto()) got = std::max(got, std::min(item.basis, least(item)));
        item.main = got;
        if (std::abs(got - wanted) > 0.01F) {
          item.frozen = true;
          settled = false;
        }
      }
      if (settled) return;
    }
  }

  // What the lines take after they shrank: a box is no smaller, whatever room there is.
  float least_main() {
    float longest = 0;
    for (const Line& line : lines_) longest = std::max(longest, length_of(line));
    return longest;
  }

  void resolve_cross() {
    // The only line of a box with a known cross size fills it, so that items can be centred in the
    // whole box and not just beside the largest one.
    const bool one_line = !style_.wrap && space_cross_.exact;
    for (Line& line : lines_) {
      for (Item& item : items_of(line)) {
        const Space space = cross_space(*item.node, item.margin_cross);
        item.cross = space.value;
        if (!space.exact) {
          // Measured with the main size it finally got, which may differ from the one in
          // collect().
          const float wanted = cross_.of(measure(*item.node, Space::exactly(item.main), space));
          item.cross = cross_.clamp(item.node->layout, wanted, whole_cross_);
        }
        line.cross = std::max(line.cross, item.cross + item.margin_cross);
      }
      if (one_line) line.cross = space_cross_.value;
      size_cross_ += line.cross;
    }
    if (lines_.size() > 1) size_cross_ += style_.gap * static_cast<float>(lines_.size() - 1);
    // An exact size holds even if the lines take more or less; they may overflow it.
    if (space_cross_.exact) size_cross_ = space_cross_.value;
  }

  void place_all() {
    float at_cross = cross_.before(style_.padding) + cross_.before(style_.border);
    for (const Line& line : lines_) {
      place_line(line, at_cross);
      at_cross += line.cross + style_.gap;
    }
    Size extent;
    for (const Item& item : items_) {
      extent.width = std::max(extent.width, item.node->frame.right());
      extent.height = std::max(extent.height, item.node->frame.bottom());
    }
    // Placed after the extent has been taken, so these children don't add to the size of the
    // content.
    for (const Element& element : node_.children)
      if (element.node().is_out_of_flow()) place_absolute(element.node());
    // The frames already include the padding and border at the start, so just the padding at the
    // end is missing.
    node_.content_size = {extent.width + style_.padding.right, extent.height + style_.padding.bottom};
  }

  void place_line(const Line& line, float at_cross) {
    const auto items = items_of(line);
    // Negative when the items overflow. Centring then lets them stick out equally at both ends,
    // while auto margins and spreading treat it as 0.
    const float free = size_main_ - length_of(line);
    int autos = 0;
    float highest = 0;
    for (const Item& item : items) {
      const auto& margin = item.node->layout.margin;
      autos += main_.before(margin).is_auto() + main_.after(margin).is_auto();
      if (align_of(*item.node) == Align::baseline) highest = std::max(highest, baseline(*item.node));
    }
    const float share = autos > 0 ? std::max(0.0F, free) / static_cast<float>(autos) : 0;
    float at = main_.before(style_.padding) + main_.before(style_.border), between = style_.gap;
    // Auto margins have used up the free space, so justify has no say beside them.
    if (autos == 0) {
      if (style_.justify == Justify::center) at += free / 2;
      if (style_.justify == Justify::end) at += free;
      if (style_.justify == Justify::between && line.count > 1)
        between += std::max(0.0F, free) / static_cast<float>(line.count - 1);
    }
    for (const Item& item : items) {
      Node& child = *item.node;
      const LayoutStyle& s = child.layout;
      at += main_.before(s.margin).is_auto() ? share : px(main_.before(s.margin));
      float offset = px(cross_.before(s.margin)), size = item.cross;
      const float room = line.cross - item.cross - item.margin_cross;
      const Align align = align_of(child);
      const bool auto_before = cross_.before(s.margin).is_auto(),
                 auto_after = cross_.after(s.margin).is_auto();
      if (auto_before || auto_after) {
        // Two auto margins centre the item, one before it pushes it to the end, and one after it
        // leaves it at the start.
        offset += auto_before ? std::max(0.0F, room) / (auto_after ? 2 : 1) : 0;
      } else if (align == Align::center) {
        offset += room / 2;
      } else if (align == Align::end) {
        offset += room;
      } else if (align == Align::baseline && main_.x) {
        offset += highest - baseline(child);
      } else if (align == Align::stretch && !cross_.size(s).resolve(whole_cross_)) {
        // In a box that wraps or has no exact cross size, the line's size is known only now, so
        // stretching happens here.
        size = cross_.clamp(s, line.cross - item.margin_cross, whole_cross_);
      }
      place(child, main_.x ? Rect{at, at_cross + offset, item.main, size}
                           : Rect{at_cross + offset, at, size, item.main});
      at += item.main + between + (main_.after(s.margin).is_auto() ? share : px(main_.after(s.margin)));
    }
  }

  float baseline(Node& node) const {
    if (node.content) {
      const float own = node.content->baseline(window_);
      // A negative answer means that the content has no baseline; the search then goes on with the
      // first child in the flow.
      if (own >= 0) return own + node.layout.padding.top;
    }
    for (const Element& child : node.children) {
      if (!child.node().is_out_of_flow())
        return node.layout.padding.top + node.layout.border.top + baseline(child.node());
    }
    return node.frame.height;
  }

  void place(Node& child, Rect frame) const {
    lay_out(child, Space::exactly(frame.width), Space::exactly(frame.height), true, window_);
    const auto& inset = child.layout.inset;
    if (!child.is_out_of_flow()) {  // relative: moved without pushing the others
      // The inset before wins: left 10 moves by 10, and right 10 counts as -10 only if left is not
      // set. The neighbours were placed by the sizes of the items, so they don't notice.
      const auto shift = [](const Length& before, const Length& after, float whole) {
        return before.resolve(whole).value_or(-after.resolve(whole).value_or(0));
      };
      const Size whole = size_of(whole_main_, whole_cross_);
      frame.x += shift(inset[3], inset[1], whole.width);
      frame.y += shift(inset[0], inset[2], whole.height);
    }
    child.frame = frame;
  }

  void place_absolute(Node& child) const {
    const LayoutStyle& s = child.layout;
    // Insets are measured within the border, so the room is the content plus the padding.
    Size whole = size_of(size_main_, size_cross_);
    whole.width += style_.padding.left + style_.padding.right;
    whole.height += style_.padding.top + style_.padding.bottom;
    const auto settle = [&](Axis axis) -> Space {
      const float room = axis.of(whole);
      if (const auto size = axis.size(s).resolve(room)) return Space::exactly(axis.clamp(s, *size, room));
      const auto before = axis.before(s.inset).resolve(room), after = axis.after(s.inset).resolve(room);
      // Insets on both sides settle the size: 10 and 30 in a room of 200 leave 160, before the
      // limits.
      if (before && after)
        return Space::exactly(axis.clamp(s, std::max(0.0F, room - *before - *after), room));
      if (!child.extras || child.extras->layer == 0) return Space::up_to(axis.clamp(s, room, room));
      // A layer can be larger than the element that it hangs on, but not than the window.
      const float free = axis.of(window_.size()) - (child.extras->anchor ? 2 * Window::edge : 0);
      // The window limits a layer here; an anchored one also leaves an edge free on both sides.
      return Space::up_to(axis.clamp(s, free, room));
    };
    const Space width = settle({true}), height = settle({false});
    // Measured with both axes together, since a settled width can decide the height.
    const Size size = lay_out(child, width, height, false, window_);
    Rect frame;
    frame.width = width.exact ? width.value : Axis{true}.clamp(s, size.width, whole.width);
    frame.height = height.exact ? height.value : Axis{false}.clamp(s, size.height, whole.height);
    const auto at = [&](Axis axis, float size_there) {
      const float room = axis.of(whole), padding = axis.before(style_.padding),
                  start = axis.before(style_.border);
      const float margin = axis.before(s.margin).resolve(room).value_or(0);
      // The inset before wins over the one after. With just the latter it counts from the far
      // side: 3 from the right in a room of 200, with a width of 50 and a border of 1, gives 1 +
      // 200 - 3 - 50 = 148.
      if (const auto before = axis.before(s.inset).resolve(room)) return start + *before + margin;
      if (const auto after = axis.after(s.inset).resolve(room))
        return start + room - *after - size_there - axis.after(s.margin).resolve(room).value_or(0);
      const float free = room - size_there;
      // Without insets the child stands where the parent's alignment would put a lone item:
      // justify along the main axis, align across it.
      const bool is_main = axis.x == main_.x;
      const bool middle = is_main ? style_.justify == Justify::center : align_of(child) == Align::center;
      const bool end = is_main ? style_.justify == Justify::end : align_of(child) == Align::end;
      return start + (middle ? free / 2 : end ? free - padding : padding) + margin;
    };
    frame.x = at({true}, frame.width);
    frame.y = at({false}, frame.height);
    place(child, frame);
  }

  Node& node_;
  const LayoutStyle& style_;
  Window& window_;
  Axis main_, cross_;
  Space space_main_{}, space_cross_{};
  float whole_main_ = unbounded, whole_cross_ = unbounded;  // what percents are of, when it is known
  bool scrolls_main_ = false;
  // Most elements have few children: those need no memory from the heap.
  std::array<std::byte, 640> buffer_;
  // The order of these members matters: the buffer must exist before the resource, and the
  // resource before the vectors, which must also go first. What doesn't fit in the buffer comes
  // from the heap.
  std::pmr::monotonic_buffer_resource memory_{buffer_.data(), buffer_.size()};
  std::pmr::vector<Item> items_{&memory_};
  std::pmr::vector<Line> lines_{&memory_};
  float widest_ = 0, size_main_ = 0, size_cross_ = 0;
};

Size measure_content(Node& node, Space width, Space height, Window& window) {
  // Content knows nothing of padding and border: they are taken off the room, not below 0, and
  // added to the answer.
  const float frame_x = Axis{true}.frame(node.layout), frame_y = Axis{false}.frame(node.layout);
  const Size size = node.content->measure(
      {std::max(0.0F, width.value - frame_x), std::max(0.0F, height.value - frame_y)}, window);
  return {size.width + frame_x, size.height + frame_y};
}

}  // namespace

Size lay_out(Node& node, Space width, Space height, bool place, Window& window) {
  if (width.exact && height.exact) {
    const Size size{width.value, height.value};
    // Children placed for this very size keep their frames. Thus a node that took over its placed
    // size from the last frame costs nothing here.
    if (place && node.placed != size && !node.content && !node.children.empty())
      Flex(node, width, height, window).run(true);
    if (place) node.placed = size;
    return size;
  }
  // Nested boxes ask for the same measures again and again; without this memory the work would
  // multiply with every level.
  for (const Node::Measured& known : node.measured)
    if (known.width == width && known.height == height) return known.size;
  Size size = node.content ? measure_content(node, width, height, window)
                           : Flex(node, width, height, window).run(false);
  if (width.exact) size.width = width.value;
  if (height.exact) size.height = height.value;
  // The slots are used in a ring, so a new result replaces the oldest one.
  node.measured[node.measured_next] = {width, height, size};
  node.measured_next = (node.measured_next + 1) % node.measured.size();
  return size;
}

Size lay_out_alone(Node& node, Space width, Space height, Window& window) {
  // Does what a parent's Flex would do: the node's own size, held within its limits, becomes
  // exact, unless the caller already gave an exact one.
  const auto settle = [&](Axis axis, Space space) {
    const auto size = axis.size(node.layout).resolve(space.value);
    if (!size || space.exact) return space;
    return Space::exactly(axis.clamp(node.layout, *size, space.value));
  };
  const Space x = settle({true}, width), y = settle({false}, height);
  Size size = lay_out(node, x, y, false, window);
  // Measured sizes have not met the node's minimum and maximum yet. The second call then places
  // the children in the final size.
  if (!x.exact) size.width = Axis{true}.clamp(node.layout, size.width, width.value);
  if (!y.exact) size.height = Axis{false}.clamp(node.layout, size.height, height.value);
  lay_out(node, Space::exactly(size.width), Space::exactly(size.height), true, window);
  return size;
}

}  // namespace tarv::ui
