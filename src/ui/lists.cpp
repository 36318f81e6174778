// Lists that build only the rows that show.
#include <numeric>

#include "src/ui/layout.h"
#include "src/ui/painter.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {

// As the height on offer it lets a row or block take what its content wants.
constexpr float unbounded = std::numeric_limits<float>::infinity();
constexpr float overdraw = 300;       // px of blocks built above and below the visible part
constexpr float guessed_height = 80;  // of a block that was never shown

// As wide as there is room; where there is no end to it, lists need a width.
Size list_size(Size available) {
  // No height is asked for, so a list gets one only from its style or its parent.
  return {std::isfinite(available.width) ? available.width : 0, 0};
}

// Rows of one common height, taken from row 0, so the visible range follows from the scroll offset
// by division, without building what lies before it.
class Rows : public Content {
 public:
  Rows(std::size_t count, RowList::Build build) : count_(count), build_(std::move(build)) {}
  // `other` must be a Rows, as the cast doesn't check. The height isn't taken over, so the first
  // `place` builds row 0 and measures again.
  bool replaces(Content& other) override {
    auto& old = static_cast<Rows&>(other);
    style_ = old.style_;
    rows_ = std::move(old.rows_);
    first_ = old.first_;
    return true;
  }
  bool prepare(const TextStyle& style, Window&) override {
    if (style_ == style) return false;
    style_ = style;
    // With nothing counted as built and no row height, the next `place` can't take its shortcut
    // and measures row 0 in the new style.
    first_ = built_ = 0;
    row_ = 0;
    return true;
  }
  Size measure(Size available, Window&) override { return list_size(available); }

  void place(Node& node, Rect bounds, Window& window) override {
    if (count_ == 0) {
      node.children.clear();
      return;
    }
    if (width_ != bounds.width || row_ <= 0) {
      node.children = build_(0, 1, window);
      width_ = bounds.width;
      row_ = node.children.empty() ? 0 : set(node, 0, 0, bounds, window);
      built_ = 0;
      // Without a height there is no range to work out, and the divisions below would be by zero.
      if (row_ <= 0) return;
    }
    const Edges& padding = node.layout.padding;
    node.content_size = {bounds.width, row_ * static_cast<float>(count_) + padding.top + padding.bottom};
    const ScrollHandle handle = window.scroll_of(node);
    ScrollHandle::State& state = handle.state();
    // `bounds` is the room within the padding, so the padding comes off again: 100 rows of 20 px
    // in 300 px can scroll by 2000 - 300 = 1700.
    state.max_offset = {
        0, std::max(0.0F, node.content_size.height - bounds.height - padding.top - padding.bottom)};
    if (const auto index = std::exchange(state.reveal, std::nullopt)) {
      const float top = row_ * static_cast<float>(*index);
      state.offset.y =
          std::clamp(state.offset.y, bounds.height - top - row_, std::max(-top, bounds.height - top - row_));
    }
    // Reading the request also clears it, so it counts once and later scrolling is free. Offsets
    // run from 0 at the top down to minus the maximum.
    if (std::exchange(state.to_end, false)) state.offset.y = -state.max_offset.height;
    handle.set_offset(state.offset);

    // At an offset of -1000 with rows of 20 px the first is 50. The maximum keeps a positive
    // offset from becoming a negative number, which has no unsigned value.
    const auto first = static_cast<std::size_t>(std::max(0.0F, -state.offset.y / row_));
    // Two more than fit, for the rows cut off at both ends: 300 px show 7 whole rows of 40 px, but
    // parts of 9 at an offset of -30. The inner minimum keeps the subtraction from wrapping when
    // `first` is past the end.
    const auto count =
        std::min(count_ - std::min(first, count_), static_cast<std::size_t>(bounds.height / row_) + 2);
    // The same rows stay without calling `build_`; they are only laid out again at their old size.
    if (first == first_ && count == built_) return refresh(node, window);
    node.children = build_(first, count, window);
    for (std::size_t i = 0; i < node.children.size(); i++) {
      // If the old rows began at 50 and the new ones at 48, the first two give huge numbers that
      // fail the test below, and the third finds old row 0.
      const std::size_t before = first + i - first_;  // wraps around above the old rows
      if (before < rows_.size()) keep_element(node.children[i], rows_[before]);
    }
    // Only now, since the loop above needs the old start and `set` adds the new one to its index.
    first_ = first;
    built_ = count;
    for (std::size_t i = 0; i < node.children.size(); i++) {
      set(node, i, row_ * static_cast<float>(first + i) + padding.top, bounds, window);
    }
    rows_ = node.children;
  }
  void paint(Rect, Painter&, Window&) override {}

 private:
  void refresh(Node& node, Window& window) const {
    for (const Element& child : node.children) {
      const Rect frame = child.node().frame;
      lay_out(child.node(), Space::exactly(frame.width), Space::exactly(frame.height), true, window);
    }
  }

  float set(Node& node, std::size_t index, float y, Rect bounds, Window& window) const {
    Element& child = node.children[index];
    // Adopted under its index in the whole list, not among the built rows, so the number stays the
    // same while the list scrolls.
    window.adopt(node, child, first_ + index, style_);
    // The first measurement leaves the height free; after that the common height is imposed,
    // whatever a row would like.
    const Space height_left = row_ > 0 ? Space::exactly(row_) : Space::up_to(unbounded);
    const float height =
        lay_out_alone(child.node(), Space::exactly(bounds.width), height_left, window).height;
    child.node().frame = {node.layout.padding.left, y, bounds.width, height};
    return height;
  }

  std::size_t count_;
  RowList::Build build_;
  TextStyle style_{.line_height = -1};
  std::vector<Element> rows_;  // built last, from `first_` on; also by the list that this one replaces
  // `built_` is how many rows the last range had; 0 forces building.
  std::size_t first_ = 0, built_ = 0;
  float row_ = 0, width_ = 0;
};

}  // namespace

RowList::RowList(Id id, std::size_t count, Build build) {
  node().id = std::move(id);
  node().content = std::make_unique<Rows>(count, std::move(build));
  scroll_y();
}

// Shared by the copies of a BlockState, so heights and scroll position outlive the list that is
// replaced when its view renders again.
struct BlockState::Data {
  std::vector<float> heights;  // as last seen, or guessed
  ScrollHandle scroll;
  // Goes up with each splice, which tells a list that its built blocks have the wrong indices.
  std::uint64_t version = 0;
  float width = 0;

  // Adds up from the start, so the cost grows with the index. An index equal to the count is
  // allowed and gives the total.
  float top_of(std::size_t index) const {
    return std::accumulate(heights.begin(), heights.begin() + static_cast<std::ptrdiff_t>(index), 0.0F);
  }
  float total() const { return top_of(heights.size()); }
};

BlockState::BlockState(std::size_t count) : data_(std::make_shared<Data>()) {
  data_->heights.assign(count, guessed_height);
}
std::size_t BlockState::count() const {
  return data_->heights.size();
}
const ScrollHandle& BlockState::scroll() const {
  return data_->scroll;
}

// A start past the end appends, and removing too many stops at the end.
void BlockState::splice(std::size_t first, std::size_t removed, std::size_t added) const {
  auto& heights = data_->heights;
  first = std::min(first, heights.size());
  removed = std::min(removed, heights.size() - first);
  // What comes and goes above the visible part doesn't move it.
  ScrollHandle::State& scroll = data_->scroll.state();
  // Taken before the heights change, as the shift needs the old positions.
  const float top = data_->top_of(first), bottom = data_->top_of(first + removed);
  // At the very top nothing shifts, so blocks put in front come into view.
  if (scroll.offset.y < 0 && bottom <= -scroll.offset.y) {
    // One block of 100 px replaced by two of 80 gives 100 - 160 = -60: the offset goes 60 px
    // further down along with the content.
    const float shift = bottom - top - guessed_height * static_cast<float>(added);
    scroll.offset.y += shift;
    scroll.shifted += shift;
  }
  const auto at = heights.begin() + static_cast<std::ptrdiff_t>(first);
  // Erasing makes `at` invalid, so the insertion uses the position that `erase` returns.
  heights.insert(heights.erase(at, at + static_cast<std::ptrdiff_t>(removed)), added, guessed_height);
  data_->version++;
}

namespace {

// Blocks of different heights, which are known only once laid out. Until then guesses fill in, and
// the offset is corrected as they turn out wrong.
class Blocks : public Content {
 public:
  Blocks(BlockState state, std::function<Element(std::size_t, Window&)> build)
      : state_(std::move(state)), build_(std::move(build)) {}
  bool replaces(Content& other) override {
    auto& old = static_cast<Blocks&>(other);
    style_ = old.style_;
    before_ = std::move(old.built_);
    return true;
  }
  bool prepare(const TextStyle& style, Window&) override {
    if (style_ == style) return false;
    style_ = style;
    // Blocks laid out in the old style can't be used again.
    built_.clear();
    return true;
  }
  Size measure(Size available, Window&) override { return list_size(available); }

  void place(Node& node, Rect bounds, Window& window) override {
    BlockState::Data& data = state_.data();
    ScrollHandle::State& scroll = data.scroll.state();
    // Comes first because it may empty `built_`, and then the children left in the node must not
    // be taken back.
    const bool at_end = scroll_as_asked(bounds);
    // The window may have put a newer rendering of a view in a block's place.
    if (node.children.size() == built_.size()) {
      // Children and map go in the same order, since `place_blocks` adds them by index. This must
      // precede `build_block`, which overwrites the children.
      std::size_t i = 0;
      for (auto& [index, block] : built_) block = node.children[i++];
    }

    // Heights become known while blocks are built: what stands above keeps the view where it is.
    std::map<std::size_t, Element> built;
    // Corrected heights can bring other blocks into range, so it goes round again until the
    // position holds, four times at most.
    for (int round = 0; round < 4; round++) {
      // The distance scrolled, kept within the content: -900 with 1000 px of blocks in a view of
      // 300 becomes 700.
      const float before = -std::min(0.0F, std::max(scroll.offset.y, bounds.height - data.total()));
      float y = 0, seen = before;
      for (std::size_t i = 0; i < data.heights.size(); i++) {
        const float guess = data.heights[i];
        if (y + guess >= seen - overdraw && y <= seen + bounds.height + overdraw && !built.contains(i)) {
          built.emplace(i, build_block(i, node, bounds.width, window));
          // A block above the view guessed at 80 that turns out 120 moves the position by 40, so
          // what is being read stays put.
          if (y + guess <= seen) seen += data.heights[i] - guess;
        }
        y += data.heights[i];
      }
      // The end moves with the total, so it is worked out afresh.
      if (at_end) seen = std::max(0.0F, data.total() - bounds.height);
      scroll.offset.y = -seen;
      scroll.shifted += before - seen;
      if (seen == before) break;
    }
    // Blocks that fell out of range are dropped here; their heights stay known.
    built_ = std::move(built);
    before_.clear();
    place_blocks(node, bounds.width);
  }
  void paint(Rect, Painter&, Window&) override {}

 private:
  // True when the end is to show.
  bool scroll_as_asked(const Rect& bounds) {
    BlockState::Data& data = state_.data();
    ScrollHandle::State& scroll = data.scroll.state();
    bool at_end = std::exchange(scroll.to_end, false);
    const bool new_width = bounds.width != std::exchange(data.width, bounds.width);
    // Who reads the end goes on reading it when there is more or less room.
    if (new_width || bounds.height != scroll.viewport.height)
      at_end |= scroll.offset.y < 0 && scroll.offset.y <= scroll.viewport.height - data.total() + 1;
    // The old heights remain as guesses until the blocks are laid out at the new width.
    if (new_width) built_.clear();
    if (data.version != std::exchange(version_, data.version)) built_.clear();
    // Further than the end; `place` cuts it back to where the last block meets the lower edge.
    if (at_end) scroll.offset.y = -data.total();
    const auto index = std::exchange(scroll.reveal, std::nullopt);
    // Puts the block's top at the top of the view. A request for a block wins over one for the
    // end.
    if (index) scroll.offset.y = -data.top_of(std::min(*index, data.heights.size()));
    return at_end && !index;
  }

  // Its height is known from now on.
  Element build_block(std::size_t index, Node& node, float width, Window& window) {
    const auto old = built_.find(index);
    Element block = old != built_.end() ? old->second : build_(index, window);
    if (const auto before = before_.find(index); before != before_.end()) {
      keep_element(block, before->second);
      before_.erase(before);
    }
    // The window adopts a child in its place in the node, so the block goes there for the moment
    // and is read back in case it was exchanged.
    node.children = {block};
    window.adopt(node, node.children[0], index, style_);
    block = node.children[0];
    const Size size = lay_out_alone(block.node(), Space::exactly(width), Space::up_to(unbounded), window);
    state_.data().heights[index] = size.height;
    return block;
  }

  void place_blocks(Node& node, float width) const {
    const BlockState::Data& data = state_.data();
    const Edges& padding = node.layout.padding;
    node.children.clear();
    float y = 0;
    std::size_t next = 0;
    for (const auto& [index, block] : built_) {
      // Steps over blocks that aren't built by adding their heights, so gaps between indices are
      // fine.
      for (; next < index; next++) y += data.heights[next];
      block.node().frame = {padding.left, y + padding.top, width, data.heights[index]};
      node.children.push_back(block);
    }
    node.content_size = {width, data.total() + padding.top + padding.bottom};
  }

  BlockState state_;
  std::function<Element(std::size_t, Window&)> build_;
  TextStyle style_{.line_height = -1};
  std::map<std::size_t, Element> built_, before_;  // `before_` by the list that this one replaces
  std::uint64_t version_ = 0;
};

}  // namespace

BlockList::BlockList(Id id, BlockState state, std::function<Element(std::size_t, Window&)> build) {
  node().id = std::move(id);
  // Before the next line, which moves `state` away.
  scroll_handle(state.scroll());
  node().content = std::make_unique<Blocks>(std::move(state), std::move(build));
  scroll_y();
}

}  // namespace tarv::ui
