// The leaves: texts, icons, pictures and what is drawn by hand; and the elements that wrap others.
#include "src/ui/cut_text.h"
#include "src/ui/node.h"
#include "src/ui/painter.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {

// As a width it makes no line wrap, so that only the text's own line breaks count.
constexpr float unbounded = std::numeric_limits<float>::infinity();

// Shapes a text and keeps the result for the width last asked for. A new content may first take
// over the shapes of the one it replaces; prepare then decides whether they still hold, measure
// and paint get their lines from lines_for, and range_at looks at what paint left behind.
class TextContent : public Content {
 public:
  TextContent(std::string text, std::vector<TextRun> runs, std::vector<Range> ranges = {})
      : text_(std::move(text)), runs_(std::move(runs)), ranges_(std::move(ranges)) {}

  // True means that the old shapes now belong to this content. The cast needs `other` to be a
  // TextContent too, and clearing the old ready_ keeps the emptied content from being taken for a
  // shaped one.
  bool replaces(Content& other) override {
    auto& old = static_cast<TextContent&>(other);
    // The ranges are not compared: they matter for clicks alone and leave the shape as it is.
    if (!old.ready_ || text_ != old.text_ || runs_ != old.runs_) return false;
    style_ = old.style_;
    full_ = std::move(old.full_);
    width_ = old.width_;
    lines_ = std::move(old.lines_);
    ready_ = std::exchange(old.ready_, false);
    return true;
  }

  bool prepare(const TextStyle& style, Window& window) override {
    // Only the font, the line height and the wrapping affect the shape. Other changes, such as the
    // alignment, are taken over without shaping again, and false reports that the size still
    // holds.
    if (ready_ && style.font == style_.font && style.line_height == style_.line_height &&
        style.wrap == style_.wrap) {
      style_ = style;
      return false;
    }
    style_ = style;
    ready_ = true;
    // No real width equals -1, so lines_for makes its lines anew. shown_ may point at full_ and is
    // cleared with it.
    width_ = -1;
    full_ = nullptr;
    shown_ = {};
    // A wrapping text with a line break has no form in one line, so full_ stays null and lines_for
    // goes to shape_text.
    if (style.wrap != TextWrap::wrap || text_.find('\n') == text_.npos) {
      full_ = window.app().text().shape_line(text_, style.font, runs_);
    }
    return true;
  }

  Size measure(Size available, Window& window) override {
    const float row = style_.row_height();
    // The half pixel absorbs rounding in the layout: a text 80.3 wide reports 81 and still stays
    // in one line if it is given only 80. Without it, it would wrap in its own box.
    if (full_ && (style_.wrap != TextWrap::wrap || full_->width <= available.width + 0.5F)) {
      const float width = std::ceil(full_->width);
      return {style_.wrap == TextWrap::ellipsis ? std::min(width, std::max(0.0F, available.width)) : width,
              row};
    }
    const auto lines = lines_for(available.width, window);
    float width = 0;
    for (const Line& line : lines) width = std::max(width, line->width);
    return {std::ceil(width), row * static_cast<float>(lines.size())};
  }

  float baseline(Window& window) override {
    // The call with an unbounded width replaces the remembered lines, so the next real width is
    // shaped again. It relies on shape_text giving at least one line.
    const Line line = full_ ? full_ : lines_for(unbounded, window).front();
    // Centres the line within its row: a row of 20 with ascent 11 and descent 3 leaves 6, so the
    // baseline lies at 3 + 11 = 14.
    return std::round((style_.row_height() - line->ascent - line->descent) / 2 + line->ascent);
  }

  void paint(Rect bounds, Painter& painter, Window& window) override {
    bounds_ = bounds;
    float y = bounds.y;
    const float row = style_.row_height();
    for (const Line& line : lines_for(bounds.width, window)) {
      // Rows outside the visible part are skipped, but y still moves on, so the rows after them
      // keep their places.
      if (y + row >= painter.visible().y && y < painter.visible().bottom()) {
        painter.text(line, {bounds.x + indent(*line, bounds.width), y}, row, window.text_color(), runs_);
      }
      y += row;
    }
  }

  void append_text(std::string& out) const override { out += text_; }

  // The clickable range under a point of the window.
  std::optional<std::size_t> range_at(Point at) const {
    if (!bounds_.contains(at) || shown_.empty()) return std::nullopt;
    // The box may be taller than its lines, so a point below the last row counts as being in the
    // last line.
    const auto row = static_cast<std::size_t>((at.y - bounds_.y) / style_.row_height());
    const ShapedLine& line = *shown_[std::min(row, shown_.size() - 1)];
    const float x = at.x - bounds_.x - indent(line, bounds_.width);
    for (std::size_t i = 0; i < ranges_.size(); i++) {
      // Cuts the range down to this line: a range from 5 to 12 on a line that starts at 8 covers 8
      // to 12, which is 0 to 4 within the line. One range may cover several stretches where the
      // text mixes directions.
      const std::size_t from = std::max(ranges_[i].start, line.start),
                        to = std::min(ranges_[i].end, line.start + line.length);
      if (from >= to) continue;
      for (const auto& [left, right] : line.stretches(from - line.start, to - line.start)) {
        if (x >= left && x < right) return i;
      }
    }
    return std::nullopt;
  }
  Cursor cursor_at(Point at) const override { return range_at(at) ? Cursor::pointer : Cursor::inherit; }

 private:
  // The space before a line, used alike by paint and range_at so that clicks meet what was drawn.
  // shown_ must already be set, as the widest shown line serves as the width for right-to-left
  // text that is aligned left: with lines of 100 and 60, the second starts at 40.
  float indent(const ShapedLine& line, float width) const {
    if (style_.align == TextAlign::left) {
      if (!line.is_rtl) return 0;
      // Its lines begin below each other, but the text stands beside its icon.
      width = std::ranges::max(shown_, {}, [](const Line& each) { return each->width; })->width;
    }
    const float free = std::max(0.0F, width - line.width);
    return style_.align == TextAlign::center                    ? std::floor(free / 2)
           : style_.align == TextAlign::reading && !line.is_rtl ? 0
                                                                : free;
  }

  // The result points into this object and holds until the lines are made for another width or
  // prepare shapes the text again.
  std::span<const Line> lines_for(float width, Window& window) {
    if (full_ && (full_->width <= width + 0.5F || style_.wrap == TextWrap::none)) return shown_ = {&full_, 1};
    if (width == width_) return shown_ = lines_;
    width_ = width;
    TextSystem& system = window.app().text();
    if (style_.wrap == TextWrap::ellipsis) {
      // full_ is set here, because prepare shapes the whole line for every wrapping mode except
      // TextWrap::wrap.
      lines_ = {cut_text(*full_, text_, style_.font, runs_, width, system)};
    } else {
      lines_ = system.shape_text(text_, style_.font, runs_, width);
    }
    return shown_ = lines_;
  }

  std::string text_;
  std::vector<TextRun> runs_;
  std::vector<Range> ranges_;
  TextStyle style_;
  bool ready_ = false;
  Line full_;  // the text in one line, unless it has several
  float width_ = -1;
  std::vector<Line> lines_;
  std::span<const Line> shown_;  // the ones painted last
  Rect bounds_;
};

// Measures as nothing, since Icon sets the size on its element. The turn is copied in place
// because paint does not get the node.
class IconContent : public Content {
 public:
  IconContent(std::string name, Color color) : name_(std::move(name)), color_(color) {}
  bool replaces(Content&) override { return true; }
  Size measure(Size, Window&) override { return {}; }
  void place(Node& node, Rect, Window&) override { turn_ = node.paint.turn; }
  void paint(Rect bounds, Painter& painter, Window& window) override {
    // A colour without any opacity stands for the window's text colour.
    painter.icon(name_, bounds, color_.a > 0 ? color_ : window.text_color(), turn_);
  }

 private:
  std::string name_;
  Color color_;
  float turn_ = 0;
};

// Shows either a finished picture or one found by its path; an empty path means that picture_
// counts.
class ImageContent : public Content {
 public:
  ImageContent(Picture picture, std::string path, Fit fit)
      : picture_(std::move(picture)), path_(std::move(path)), fit_(fit) {
    if (picture_) size_ = {picture_->width, picture_->height};
  }
  bool replaces(Content& other) override {
    const auto& old = static_cast<const ImageContent&>(other);
    if (!path_.empty() && path_ == old.path_) size_ = old.size_;
    return size_ == old.size_;
  }
  bool prepare(const TextStyle&, Window& window) override {
    // Asks once for each content; true is returned only if the answer differs from the size used
    // so far.
    if (path_.empty() || std::exchange(is_known_, true)) return false;
    const auto before = std::exchange(size_, window.app().images().size(path_));
    return size_ != before;
  }
  Size measure(Size available, Window&) override {
    // While the size is unknown, 48 by 48 holds the place.
    const auto [width, height] = size_.value_or(PixelSize{48, 48});
    Size size{static_cast<float>(width), static_cast<float>(height)};
    // Shrinks in proportion but never enlarges: 400 by 300 in a width of 200 becomes 200 by 150.
    if (size.width > available.width) size = {available.width, size.height * available.width / size.width};
    return size;
  }
  void place(Node& node, Rect, Window&) override { radius_ = node.paint.radius; }
  void paint(Rect bounds, Painter& painter, Window& window) override {
    if (path_.empty()) return painter.image(picture_, bounds, fit_, radius_);
    const float scale = window.platform().scale();
    // Asks for the picture in device pixels: bounds 100 wide at scale 2 ask for 200.
    const auto found =
        window.app().images().find(path_, {bounds.width * scale, bounds.height * scale}, fit_, window);
    if (found.picture) return painter.image(found.picture, bounds, fit_, radius_);
    paint_placeholder(bounds, found.is_broken, painter, window.text_color());
  }

 private:
  // As large as the picture will be.
  void paint_placeholder(Rect bounds, bool is_broken, Painter& painter, Color text) const {
    // With Fit::contain the picture will not fill the bounds, so the placeholder takes its fitted
    // size and is centred. With another fit, or without a known size, it fills the bounds.
    if (size_ && fit_ == Fit::contain) {
      const auto [width, height] = fitted(*size_, {bounds.width, bounds.height}, fit_);
      const Size shown{static_cast<float>(width), static_cast<float>(height)};
      bounds = {bounds.center().x - shown.width / 2, bounds.center().y - shown.height / 2, shown.width,
                shown.height};
    }
    painter.quad(bounds, text.with_alpha(text.a * 0.07F), {radius_});
    // At most 20, and at most 60% of either side: a box 25 high gets a mark of 15.
    const float side = std::min({20.0F, bounds.width * 0.6F, bounds.height * 0.6F});
    if (is_broken) {
      painter.icon("image", {bounds.center().x - side / 2, bounds.center().y - side / 2, side, side},
                   text.with_alpha(text.a * 0.5F));
    }
  }

  Picture picture_;
  std::string path_;
  Fit fit_;
  std::optional<PixelSize> size_;
  bool is_known_ = false;
  std::array<float, 4> radius_{};
};

// Hands drawing over to two functions, either of which may be empty: one runs when the bounds are
// placed, the other when they are painted.
class CanvasContent : public Content {
 public:
  CanvasContent(std::function<void(Rect, Window&)> prepaint,
                std::function<void(Rect, Painter&, Window&)> paint)
      : prepaint_(std::move(prepaint)), paint_(std::move(paint)) {}
  bool replaces(Content&) override { return true; }
  Size measure(Size, Window&) override { return {}; }
  void place(Node&, Rect bounds, Window& window) override {
    if (prepaint_) prepaint_(bounds, window);
  }
  void paint(Rect bounds, Painter& painter, Window& window) override {
    if (paint_) paint_(bounds, painter, window);
  }

 private:
  std::function<void(Rect, Window&)> prepaint_;
  std::function<void(Rect, Painter&, Window&)> paint_;
};

}  // namespace

// Walks the tree depth first and puts the separator only between parts that have text: "a", "" and
// "b" with a comma give "a,b".
std::string text_of(const Node& node, std::string_view separator) {
  std::string out;
  if (node.content) node.content->append_text(out);
  for (const Element& child : node.children) {
    const std::string text = text_of(child.node(), separator);
    if (!out.empty() && !text.empty()) out += separator;
    out += text;
  }
  return out;
}

FocusHandle FocusHandle::create() {
  // A plain static without a lock, so handles must be created on one thread. The first id is 1.
  static std::uint64_t last = 0;
  FocusHandle out;
  out.id_ = ++last;
  return out;
}

// The id depends on the path alone, so the same path gives an equal id each time. The top bit sets
// it apart from the ids that create() counts up from 1.
FocusHandle FocusHandle::of(std::uint64_t path) {
  FocusHandle out;
  out.id_ = path | std::uint64_t{1} << 63;  // no counted one
  return out;
}

// Offsets are zero or negative: with 300 as the largest height, -500 becomes -300 and 20 becomes
// 0.
void ScrollHandle::set_offset(Point offset) const {
  const Size most = state_->max_offset;
  state_->offset = {std::clamp(offset.x, -most.width, 0.0F), std::clamp(offset.y, -most.height, 0.0F)};
}

// The text wins when there are paths as well; several paths are joined by line breaks, and with
// neither the result is empty.
std::string ClipboardItem::plain_text() const {
  if (text) return *text;
  std::string out;
  for (const std::string& path : paths) out += (out.empty() ? "" : "\n") + path;
  return out;
}

Box::Box(Id id) {
  node().id = std::move(id);
}

Text::Text(std::string text) {
  node().content = std::make_unique<TextContent>(std::move(text), std::vector<TextRun>());
}

StyledText::StyledText(std::string text, std::vector<TextRun> runs) {
  node().content = std::make_unique<TextContent>(std::move(text), std::move(runs));
}

InteractiveText::InteractiveText(Id id, std::string text, std::vector<TextRun> runs,
                                 std::vector<Range> ranges,
                                 std::function<void(std::size_t, Window&)> on_click) {
  node().id = std::move(id);
  auto content = std::make_unique<TextContent>(std::move(text), std::move(runs), std::move(ranges));
  // Moving the unique_ptr leaves the object where it is, so this reference still holds in the
  // handler.
  const TextContent& shown = *content;
  node().content = std::move(content);
  // The handler lives in the same node as the content.
  Element::on_click([&shown, call = std::move(on_click)](MouseEvent& event, Window& window) {
    const auto range = shown.range_at(event.position);
    // Press and release must fall in the same range; a press on one link that is released on
    // another does nothing.
    if (range && range == shown.range_at(window.press_position())) call(*range, window);
  });
}

Icon::Icon(std::string name, float size, Color color) {
  node().content = std::make_unique<IconContent>(std::move(name), color);
  Element::size(size).fixed();
}

Image::Image(std::shared_ptr<const RenderImage> image, Fit fit) {
  node().content = std::make_unique<ImageContent>(std::move(image), "", fit);
}
Image::Image(std::string path, Fit fit) {
  node().content = std::make_unique<ImageContent>(nullptr, std::move(path), fit);
}

Canvas::Canvas(std::function<void(Rect, Window&)> prepaint,
               std::function<void(Rect, Painter&, Window&)> paint) {
  node().content = std::make_unique<CanvasContent>(std::move(prepaint), std::move(paint));
}

Anchored::Anchored(Corner corner, Element child, std::optional<Point> point) {
  node().extras = std::make_unique<Extras>();
  // The same field that Deferred fills from its priority, so an anchored child ranks like a
  // Deferred of priority 1.
  node().extras->layer = 1;
  node().extras->anchor = corner;
  node().extras->anchor_point = point;
  Element::child(std::move(child));
}

Deferred::Deferred(Element child, int priority) {
  node().extras = std::make_unique<Extras>();
  node().extras->layer = priority;
  Element::child(std::move(child));
}

Animated::Animated(Element element, Animation animation) : Element(std::move(element)) {
  // The base class has already taken over the element, so this is the wrapped element's own node.
  // The copies keep its layout and paint as they are before any step of the animation.
  node().animated =
      std::make_unique<Node::Animated>(Node::Animated{std::move(animation), node().layout, node().paint});
}

ChildView::ChildView(View view) {
  node().view = std::make_unique<View>(std::move(view));
}

}  // namespace tarv::ui
