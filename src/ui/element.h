// The elements that views are built of. An element is a handle: a copy is the same element, and it stands in
// one place only.
#pragma once

#include "src/ui/app.h"
#include "src/ui/events.h"
#include "src/ui/platform.h"

namespace tarv::ui {

class Element;
class Painter;
struct Node;

// Names a place that can have the keyboard. A copy is the same place.
class FocusHandle {
 public:
  static FocusHandle create();
  static FocusHandle of(std::uint64_t path);  // of an element that can be clicked, by its place
  explicit operator bool() const { return id_ != 0; }
  bool operator==(const FocusHandle&) const = default;

 private:
  std::uint64_t id_ = 0;
};

// The scroll position of a box. An offset of 0 shows the start; further down it is negative.
class ScrollHandle {
 public:
  struct State {
    Point offset;
    Size max_offset;
    Rect viewport;
    std::optional<std::size_t> reveal;
    bool to_end = false;
    float shifted = 0;  // how far the offset followed what grew or shrank above, since someone asked
  };
  ScrollHandle() : state_(std::make_shared<State>()) {}
  Point offset() const { return state_->offset; }
  Size max_offset() const { return state_->max_offset; }
  Rect viewport() const { return state_->viewport; }
  void set_offset(Point offset) const;
  // With the next frame: of what else has changed, or after Window::redraw().
  void scroll_to_end() const { state_->to_end = true; }
  void scroll_to_item(std::size_t index) const { state_->reveal = index; }
  State& state() const { return *state_; }

 private:
  std::shared_ptr<State> state_;
};

// The platform's way into the focused text input; offsets count UTF-16 units.
struct Range {
  std::size_t start = 0, end = 0;
  bool operator==(const Range&) const = default;
  bool is_empty() const { return start >= end; }
};
class TextInputBridge {
 public:
  virtual ~TextInputBridge() = default;
  virtual Range selected_range() = 0;
  virtual bool is_selection_reversed() = 0;
  virtual std::optional<Range> marked_range() = 0;
  virtual std::string text_for_range(Range range, Range& used) = 0;
  virtual void replace_text(std::optional<Range> range, std::string_view text) = 0;
  virtual void replace_and_mark_text(std::optional<Range> range, std::string_view text,
                                     std::optional<Range> selection) = 0;
  virtual void unmark_text() = 0;
  virtual void insert(const ClipboardItem& item) = 0;
  virtual std::optional<Rect> bounds_for_range(Range range) = 0;
  virtual std::optional<std::size_t> index_for_point(Point point) = 0;
  virtual void select(Range range) = 0;
  virtual Rect element_bounds() = 0;
  virtual std::size_t text_length() = 0;
};

// What a leaf shows: text, an icon, a picture, something drawn by hand.
class Content {
 public:
  virtual ~Content() = default;
  // `old`, of the same type, stood here until now. True when this one has the same size; it may then take
  // over what `old` has worked out.
  virtual bool replaces(Content& /*old*/) { return false; }
  // Takes the inherited text style; true when the size may have changed.
  virtual bool prepare(const TextStyle& /*style*/, Window& /*window*/) { return false; }
  // The size, at most `available` wide when that can be kept.
  virtual Size measure(Size available, Window& window) = 0;
  // Distance of the text's baseline from the top.
  virtual float baseline(Window& /*window*/) { return -1; }
  // The place is known; rows of a list are made now.
  virtual void place(Node& /*node*/, Rect /*bounds*/, Window& /*window*/) {}
  virtual void paint(Rect bounds, Painter& painter, Window& window) = 0;
  virtual Cursor cursor_at(Point /*position*/) const { return Cursor::inherit; }
  virtual void append_text(std::string& /*out*/) const {}
  virtual std::string label() const { return {}; }  // what a screen reader calls it, unless its text
};

enum class Occlude : std::uint8_t { none, clicks, all };  // `clicks` lets scrolling through
enum class Corner : std::uint8_t { top_left, top_right, bottom_right, bottom_left };

template <class E>
using Handler = std::function<void(E&, Window&)>;

enum class MouseKind : std::uint8_t { press, press_outside, release, release_outside, move, click };

// What only some elements have.
struct Extras {
  struct MouseHandler {
    MouseKind kind;
    MouseButton button;
    Handler<MouseEvent> call;
  };
  std::vector<MouseHandler> mouse;
  std::vector<Handler<WheelEvent>> wheel;
  std::vector<Handler<PinchEvent>> pinch;
  std::vector<std::pair<bool, Handler<KeyEvent>>> keys;  // true: down
  Handler<KeyEvent> escape;
  std::vector<std::pair<Action, Handler<ActionEvent>>> actions;
  std::vector<Handler<FilesEvent>> files;
  std::vector<std::function<void(bool, Window&)>> hover;
  std::function<Element()> tooltip;
  FocusHandle focus;
  std::string key_context;
  std::optional<ScrollHandle> scroll;
  std::optional<HoverStyle> hover_style, group_hover_style;
  std::string group, hover_group;
  Occlude occlude = Occlude::none;
  bool drag_region = false;
  // Painted after everything else, in the order of the layers.
  int layer = 0;
  std::optional<Corner> anchor;
  std::optional<Point> anchor_point;
};

struct Animation {
  std::string id;
  double duration = 180;  // ms
  bool repeat = false;
  float (*easing)(float) = nullptr;
  std::function<void(Element&, float)> step;
  double delay = 0;
};

// A view: an entity with `Element render(Window&, Context<T>&)`.
struct View {
  std::shared_ptr<EntityCell> cell;
  std::function<Element(Window&)> render;
};

class Element {
 public:
  Element();
  explicit Element(std::shared_ptr<Node> node) : node_(std::move(node)) {}
  Node& node() const { return *node_; }
  const std::shared_ptr<Node>& shared() const { return node_; }

  // Children
  Element& child(Element element);
  Element& child(std::string_view text);
  Element& children(std::vector<Element> elements);

  // Layout
  Element& row();
  Element& column();
  Element& wrap();
  Element& gap(float px);
  Element& grow(float factor = 1);
  Element& shrink(float factor);
  Element& basis(Length length);
  Element& fill_rest();  // takes the rest of the parent, whatever it holds
  Element& fixed();      // neither grows nor shrinks
  Element& width(Length length);
  Element& height(Length length);
  Element& size(Length length);
  Element& full_size();
  Element& min_width(Length length);
  Element& max_width(Length length);
  Element& min_height(Length length);
  Element& max_height(Length length);
  Element& padding(float px);
  Element& padding_x(float px);
  Element& padding_y(float px);
  Element& padding(Edges edges);
  Element& margin(Length top, Length right, Length bottom, Length left);
  Element& margin_top(Length length);
  Element& margin_left(Length length);
  Element& margin_bottom(Length length);
  Element& margin_right(Length length);
  Element& center_x();  // margins left and right take what is free
  Element& align(Align align);
  Element& align_self(Align align);
  Element& justify(Justify justify);
  Element& center();  // children in the middle, both ways
  Element& absolute();
  Element& inset(Length top, Length right, Length bottom, Length left);
  Element& top(Length length);
  Element& left(Length length);
  Element& right(Length length);
  Element& bottom(Length length);
  Element& clip();
  Element& scroll_y();
  Element& scroll_x();
  Element& scroll_handle(ScrollHandle handle);

  // Paint
  Element& fill(Fill fill);
  Element& border(float px, Color color);
  Element& border(Edges edges, Color color);
  Element& border_left(float px, Color color);
  Element& corner_radius(float px);
  Element& corner_radius(std::array<float, 4> px);
  Element& pill() { return corner_radius(9999); }
  Element& opacity(float value);
  Element& turn(float turns);       // of an icon
  Element& hidden(bool on = true);  // takes its place but shows nothing
  Element& cursor(Cursor cursor);
  Element& hover_style(HoverStyle style);
  Element& hover_group(std::string name);  // names this element's group
  Element& group_hover_style(std::string group, HoverStyle style);

  // Text, inherited by the children
  Element& font_size(float px);
  Element& font_weight(int weight);
  Element& font_family(Family family);
  Element& italic();
  Element& line_height(float px);
  Element& color(Color color);
  Element& text_align(TextAlign align);
  Element& one_line();  // a text that is too long ends in "…"
  Element& no_wrap();

  // Events
  Element& on_click(Handler<MouseEvent> f);
  Element& on_press(Handler<MouseEvent> f, MouseButton button = MouseButton::left);
  Element& on_press_outside(Handler<MouseEvent> f);
  Element& on_release(Handler<MouseEvent> f, MouseButton button = MouseButton::left);
  Element& on_release_outside(Handler<MouseEvent> f);
  Element& on_move(Handler<MouseEvent> f);
  Element& on_hover(std::function<void(bool, Window&)> f);
  Element& on_wheel(Handler<WheelEvent> f);
  Element& on_pinch(Handler<PinchEvent> f);
  Element& on_key_down(Handler<KeyEvent> f);
  Element& on_key_up(Handler<KeyEvent> f);
  // Escape, wherever the focus is: it closes what shows last.
  Element& on_escape(Handler<KeyEvent> f);
  Element& on_action(Action action, Handler<ActionEvent> f);
  Element& on_files_dropped(Handler<FilesEvent> f);
  Element& occlude(Occlude kind = Occlude::all);
  Element& focus_handle(FocusHandle handle);
  Element& key_context(std::string name);
  Element& tooltip(std::function<Element()> build);
  Element& drag_region();  // moves the window

 private:
  Extras& extras() const;
  std::shared_ptr<Node> node_;
};

// An element's name: a text, or a text and a number for the rows of a list.
struct Id : std::string {
  Id() = default;
  Id(const char* name) : std::string(name) {}             // NOLINT
  Id(std::string name) : std::string(std::move(name)) {}  // NOLINT
  Id(std::string_view name, std::size_t index) : std::string(name) {
    *this += '-';
    *this += std::to_string(index);
  }
};

struct Box : Element {
  Box() = default;
  explicit Box(Id id);
};

// A text in the inherited style.
struct Text : Element {
  explicit Text(std::string text);
};
// Runs of different looks.
struct StyledText : Element {
  StyledText(std::string text, std::vector<TextRun> runs);
};
// Ranges of bytes that can be clicked; press and release must hit the same one.
struct InteractiveText : Element {
  InteractiveText(Id id, std::string text, std::vector<TextRun> runs, std::vector<Range> ranges,
                  std::function<void(std::size_t, Window&)> on_click);
};
// An image of one colour from "icons/{name}.svg".
struct Icon : Element {
  Icon(std::string name, float size, Color color = {});  // without a colour: that of the text
};
struct Image : Element {
  explicit Image(std::shared_ptr<const RenderImage> image, Fit fit = Fit::contain);
  explicit Image(std::string path, Fit fit = Fit::contain);
};
// Drawn by hand.
struct Canvas : Element {
  Canvas(std::function<void(Rect, Window&)> prepaint, std::function<void(Rect, Painter&, Window&)> paint);
};
// Many rows of one height; only the visible ones are built.
struct RowList : Element {
  using Build = std::function<std::vector<Element>(std::size_t first, std::size_t count, Window&)>;
  RowList(Id id, std::size_t count, Build build);
};

// Which blocks a BlockList holds; it keeps their heights.
class BlockState {
 public:
  explicit BlockState(std::size_t count = 0);
  // `added` new blocks take the place of `removed` old ones.
  void splice(std::size_t first, std::size_t removed, std::size_t added) const;
  std::size_t count() const;
  const ScrollHandle& scroll() const;
  struct Data;
  Data& data() const { return *data_; }

 private:
  std::shared_ptr<Data> data_;
};
// Tells the state what came and went, so that what is being read stays in its place. `keys` name the blocks.
template <class Key>
void update_blocks(const BlockState& state, std::vector<Key>& keys, std::vector<Key> now) {
  const auto [old_end, new_end] = std::ranges::mismatch(keys, now);
  const auto start = static_cast<std::size_t>(old_end - keys.begin());
  std::size_t removed = keys.size() - start, added = now.size() - start;
  while (removed > 0 && added > 0 && keys[start + removed - 1] == now[start + added - 1]) {
    removed--;
    added--;
  }
  keys = std::move(now);
  if (removed + added > 0) state.splice(start, removed, added);
}
// Many blocks of any height; only those near the visible part are built.
struct BlockList : Element {
  BlockList(Id id, BlockState state, std::function<Element(std::size_t, Window&)> build);
};

// A layer over the window: its corner stands at the point, or where the element would be, 8 px inside the
// window.
struct Anchored : Element {
  Anchored(Corner corner, Element child, std::optional<Point> point = {});
};
struct Deferred : Element {
  explicit Deferred(Element child, int priority = 1);
};

struct Animated : Element {
  Animated(Element element, Animation animation);
};

struct ChildView : Element {
  explicit ChildView(View view);
  template <class T>
  explicit ChildView(const Entity<T>& entity) : ChildView(view_of(entity)) {}
  template <class T>
  static View view_of(const Entity<T>& entity) {
    return {entity.cell(), [entity](Window& window) {
              return entity.update(app_of_window(window), [&](T& value, Context<T>& cx) {
                return Element(value.render(window, cx));
              });
            }};
  }
};

}  // namespace tarv::ui
