// How a text input is drawn, and how input methods reach it.
#include "src/ui/cut_text.h"
#include "src/ui/node.h"
#include "src/ui/painter.h"
#include "src/ui/text_input.h"
#include "src/ui/theme.h"
#include "src/ui/translator.h"
#include "src/ui/unicode.h"

namespace tarv::ui {

namespace {
// Painting, measuring, hit testing and the wheel all divide or multiply by this, so each row must
// have the same height.
constexpr float row_height = 22;
constexpr float right_margin = 3;  // kept free behind the caret
constexpr float caret_width = 2;
constexpr float placeholder_inset = 4;  // the placeholder stands beside the caret
}  // namespace

// Input methods count in UTF-16 units while the field counts in bytes, so ranges are converted on
// their way in and out. For a text "é" the bytes 0 to 2 are the units 0 to 1. Conversions read the
// current text, so a range must be converted before an edit changes it.
class InputBridge : public TextInputBridge {
 public:
  InputBridge(App& app, Entity<TextInput> input) : app_(app), input_(std::move(input)) {}

  Range selected_range() override { return to_utf16(in().selection_); }
  bool is_selection_reversed() override { return in().reversed_; }
  std::optional<Range> marked_range() override {
    if (!in().marked_) return std::nullopt;
    return to_utf16(*in().marked_);
  }
  std::string text_for_range(Range range, Range& used) override {
    const Range bytes = from_utf16(range);
    // Converted back from the bytes really taken, so the caller learns of an end that had to be
    // adjusted.
    used = to_utf16(bytes);
    return in().content_.substr(bytes.start, bytes.end - bytes.start);
  }
  void replace_text(std::optional<Range> range, std::string_view text) override {
    change([&](TextInput& self, const TextInput::Cx& cx) {
      // Without a range, replace() picks the composition if there is one, and otherwise the
      // selection.
      self.replace(range ? std::optional(from_utf16(*range)) : std::nullopt, text, cx);
    });
  }
  void replace_and_mark_text(std::optional<Range> range, std::string_view text,
                             std::optional<Range> selection) override {
    change([&](TextInput& self, const TextInput::Cx& cx) {
      const Range target = range ? from_utf16(*range) : self.marked_.value_or(self.selection_);
      // The old mark must still be in place here: remember() compares it with the target to fold
      // the stages of a composition into one undo step.
      self.edit(target, text);
      self.marked_.reset();
      // An empty text ends the composition. "ni" composed at 4 marks 4 to 6.
      if (!text.empty()) self.marked_ = Range{target.start, target.start + text.size()};
      if (selection) {  // within the new text
        // The selection counts units from the start of the new text, so it is converted within
        // that text and then moved by the target's start.
        self.selection_ = {target.start + offset_from_utf16(text, selection->start),
                           target.start + offset_from_utf16(text, selection->end)};
      }
      self.changed(cx);
    });
  }
  // Accepts the composition as it stands. The text doesn't change, so the view is notified but no
  // change event goes out.
  void unmark_text() override {
    change([](TextInput& self, const TextInput::Cx& cx) {
      self.marked_.reset();
      cx.notify();
    });
  }
  void insert(const ClipboardItem& item) override {
    if (const std::string text = item.plain_text(); !text.empty()) replace_text(std::nullopt, text);
  }
  std::optional<Rect> bounds_for_range(Range range) override { return in().bounds_for(from_utf16(range)); }
  std::optional<std::size_t> index_for_point(Point point) override {
    // The field's own function picks the nearest letter for points outside; here such a point has
    // no answer.
    if (!in().bounds_.contains(point)) return std::nullopt;
    return offset_to_utf16(in().content_, in().index_for_point(point));
  }
  void select(Range range) override {
    change([&](TextInput& self, const TextInput::Cx& cx) {
      self.selection_ = from_utf16(range);
      // The caret then stands at the end of the range.
      self.reversed_ = false;
      cx.notify();
    });
  }
  Rect element_bounds() override { return in().bounds_; }
  std::size_t text_length() override { return utf16_length(in().content_); }

 private:
  const TextInput& in() const { return input_.read(); }
  template <class F>
  void change(F&& f) {
    input_.update(app_, f);
  }
  Range to_utf16(Range r) const {
    return {offset_to_utf16(in().content_, r.start), offset_to_utf16(in().content_, r.end)};
  }
  // A range that ends before it starts becomes empty at its start: 5 to 3 turns into 5 to 5.
  // Otherwise the unsigned length, end minus start, would wrap around.
  Range from_utf16(Range r) const {
    return {offset_from_utf16(in().content_, r.start),
            offset_from_utf16(in().content_, std::max(r.start, r.end))};
  }

  App& app_;
  Entity<TextInput> input_;
};

void TextInput::lay_out_rows(float width, const Font& font, TextSystem& system) {
  // A single line is laid out without a wrap width and scrolls sideways instead. At a width of 200
  // several lines wrap at 197, which leaves the caret room behind a full row.
  const std::optional<float> wrap =
      options_.multiline ? std::optional(std::max(1.0F, width - right_margin)) : std::nullopt;
  // A local that outlives the layout calls, because `text` only refers to it.
  const std::string asterisks = options_.masked ? display_text() : "";
  const std::string& text = options_.masked ? asterisks : content_;
  // Called for the caret and, with several lines, again for the top of what shows: draw() looks up
  // the rows of both offsets.
  rows_.lay_out(text, wrap, font, system, cursor());
  if (options_.multiline) rows_.lay_out(text, wrap, font, system, first_offset_);
}

// Text that reads from right to left begins at the right.
float TextInput::indent(std::size_t row) const {
  // In a field 300 wide a row of 100 starts at 197. This uses bounds_, so draw() has to store the
  // new bounds before it asks for an indent.
  return rows_.is_rtl(row) ? std::max(0.0F, bounds_.width - right_margin - rows_.width(row)) : 0;
}

// Above and below the field: its first and last row, or up to `beyond` rows further.
std::size_t TextInput::index_for_point(Point point, int beyond) const {
  // Old rows could give offsets that the text no longer has.
  if (content_.empty() || !rows_.is_current()) return 0;
  const float shown = std::max(1.0F, std::round(bounds_.height / row_height));
  // With 3 rows shown, a point 116 below the top is in row 5. That is cut to 2 when nothing beyond
  // is allowed, and stays 5 when 3 more rows are.
  const float down = std::clamp(std::floor((point.y - bounds_.y) / row_height), -static_cast<float>(beyond),
                                shown - 1 + static_cast<float>(beyond));
  // Signed, because a point above the field can lead to a row before the first.
  const auto wanted = static_cast<std::ptrdiff_t>(first_row_) + static_cast<std::ptrdiff_t>(down);
  const auto row = static_cast<std::size_t>(
      std::clamp<std::ptrdiff_t>(wanted, 0, static_cast<std::ptrdiff_t>(rows_.size()) - 1));
  // Each byte of a hidden text shows as an asterisk.
  return caret_at(rows_.closest(row, point.x - bounds_.x + scroll_x_ - indent(row)));
}

std::optional<Rect> TextInput::bounds_for(Range range) const {
  if (!rows_.is_current()) return std::nullopt;
  const std::size_t row = rows_.at(range.start);
  const float a = rows_.x_for(range.start);
  // Only the part of the range in its first row is covered. The inner maximum keeps the upper
  // limit from falling below the lower one, which std::clamp requires.
  const float b = rows_.x_for(std::clamp(range.end, range.start, std::max(range.start, rows_[row].end())));
  const float down =
      options_.multiline ? row_height * (static_cast<float>(row) - static_cast<float>(first_row_)) : 0;
  // In text that runs from right to left the end lies left of the start, hence the smaller x and
  // the absolute width.
  return Rect{bounds_.x - scroll_x_ + indent(row) + std::min(a, b), bounds_.y + down, std::abs(b - a),
              row_height};
}

// Measures and paints the field. It keeps only the style; rows, scroll position and bounds live in
// the TextInput, because render() makes a new content each time.
class TextInputContent : public Content {
 public:
  explicit TextInputContent(Entity<TextInput> input) : input_(std::move(input)) {}

  bool prepare(const TextStyle& style, Window&) override {
    // The font is the only part of the style that measure() uses, so a new colour alone isn't
    // reported. The first call reports a change even if the font equals the default one.
    const bool changed = style_.font != style.font || !ready_;
    style_ = style;
    ready_ = true;
    return changed;
  }

  Size measure(Size available, Window& window) override {
    // An unbounded width can't be wrapped to; it counts as 0 and gives the height of one row.
    const float width = std::isfinite(available.width) ? available.width : 0;
    float height = row_height;
    input_.update(window.app(), [&](TextInput& self, const TextInput::Cx&) {
      if (!self.options_.multiline || self.content_.empty() || width <= 0) return;
      self.lay_out_rows(width, style_.font, window.app().text());
      // The number of rows depends on the wrap width, so they are laid out already here. Ten rows
      // with a limit of 7 give 7 times 22, which is 154.
      height *= static_cast<float>(std::min(self.rows_.size(), self.options_.most_rows));
    });
    return {width, height};
  }

  std::string label() const override { return input_.read().placeholder(); }
  // Goes through display_text(), so a masked field gives asterisks here too.
  void append_text(std::string& out) const override { out += input_.read().display_text(); }

  void paint(Rect bounds, Painter& painter, Window& window) override {
    input_.update(window.app(),
                  [&](TextInput& self, const TextInput::Cx&) { draw(self, bounds, painter, window); });
  }

 private:
  // Works in a fixed order: lay out the rows, store the bounds, settle the top row and the
  // sideways scroll, then connect the input and paint. The later steps read what the earlier ones
  // have stored.
  void draw(TextInput& self, Rect bounds, Painter& painter, Window& window) const {
    const Theme& theme = theme_of(window.app());
    self.lay_out_rows(bounds.width, style_.font, window.app().text());
    self.bounds_ = bounds;
    const TextRows& rows = self.rows_;
    const std::size_t cursor = self.cursor(), cursor_row = self.options_.multiline ? rows.at(cursor) : 0;
    const auto shown = static_cast<std::size_t>(std::clamp(std::round(bounds.height / row_height), 1.0F,
                                                           static_cast<float>(self.options_.most_rows)));
    // The top is remembered as an offset, since a new width or an edit can give the same text
    // another row number.
    self.first_row_ = self.options_.multiline ? rows.at(self.first_offset_) : 0;
    // Follows the caret only when it has moved since the last painting. Otherwise each repaint
    // would undo scrolling with the wheel.
    if (cursor != std::exchange(self.shown_cursor_, cursor)) {
      // The least scrolling that shows the caret's row: with 7 rows shown and the caret in row 9,
      // a top row of 0 becomes 3, while 5 stays.
      self.first_row_ =
          std::clamp(self.first_row_, cursor_row + 1 - std::min(shown, cursor_row + 1), cursor_row);
    }
    // Leaves no empty space below the text while there are rows above to fill it: of 10 rows with
    // 7 shown, the top is at most 3.
    self.first_row_ = std::min(self.first_row_, rows.size() - std::min(shown, rows.size()));
    self.first_offset_ = rows[self.first_row_].start;
    scroll_sideways(self, cursor, bounds.width);

    const bool focused = window.has_focus(self.focus_);
    // Only the focused field registers itself, so that input methods write into the one that has
    // the caret.
    if (focused) window.set_input(std::make_shared<InputBridge>(window.app(), input_));
    // These functions run after the painting is over, so they hold the entity and not `self`.
    // Moves count only after press() has set selecting_, and the second function ends that, which
    // also stops the task that scrolls during a drag.
    window.capture_mouse(
        [input = input_](MouseEvent& event, Window& there) {
          input.update(there.app(), [&](TextInput& text, const TextInput::Cx& cx) {
            if (text.selecting_) text.drag(event.position, cx);
          });
        },
        [input = input_](MouseEvent&, Window& there) {
          input.update(there.app(), [](TextInput& text, const TextInput::Cx&) { text.selecting_ = false; });
        });

    if (self.content_.empty()) {
      draw_placeholder(self, bounds, painter, window, theme);
    } else {
      const std::size_t end = self.options_.multiline ? self.first_row_ + shown : rows.size();
      for (std::size_t i = self.first_row_; i < std::min(end, rows.size()); i++)
        draw_row(self, i, bounds, painter, window, theme);
    }
    const bool visible = cursor_row >= self.first_row_ && cursor_row < self.first_row_ + shown;
    // A selection takes the caret's place. The check for visibility also keeps the unsigned row
    // difference below from wrapping around.
    if (!focused || !self.selection_.is_empty() || !visible) return;
    const float x = bounds.x + self.indent(cursor_row) + rows.x_for(cursor) - self.scroll_x_;
    painter.quad({std::round(x), bounds.y + row_height * static_cast<float>(cursor_row - self.first_row_),
                  caret_width, row_height},
                 theme.text);
  }

  // A single line scrolls only as far as its caret needs.
  static void scroll_sideways(TextInput& self, std::size_t cursor, float width) {
    const float x = self.rows_.x_for(cursor);
    // At a width of 100 a caret at 150 scrolls the text by 53 and stands at 97, with the margin
    // behind it. When it goes back to 40, the scroll falls to 40 and the caret stands at the left
    // edge.
    float scroll = std::min(std::max(self.scroll_x_, x - width + right_margin), x);
    // A text that fits again after a deletion goes back to its start.
    if (self.options_.multiline || !(scroll > 0) || self.rows_.width(0) <= width) scroll = 0;
    self.scroll_x_ = scroll;
  }

  void draw_placeholder(const TextInput& self, Rect bounds, Painter& painter, Window& window,
                        const Theme& theme) const {
    std::string text = self.placeholder_;
    if (self.options_.translate_placeholder) text = translated(window.app(), text);
    // Cut after translating, since the translation may have line breaks of its own. Without one,
    // find() gives npos and the whole text stays.
    text = text.substr(0, text.find('\n'));
    TextSystem& system = window.app().text();
    const float room = bounds.width - placeholder_inset;
    Line line = system.shape_line(text, style_.font);
    if (line->width > room) line = cut_text(*line, text, style_.font, {}, room, system);
    painter.text(line, {bounds.x + placeholder_inset, bounds.y}, row_height, theme.text_4);
  }

  static void draw_row(const TextInput& self, std::size_t index, Rect bounds, Painter& painter,
                       Window& window, const Theme& theme) {
    const TextRows::Row& row = self.rows_[index];
    // A row may have no shaped line, and then there is nothing to draw or mark.
    if (!row.line) return;
    const float down = self.options_.multiline ? row_height * static_cast<float>(index - self.first_row_) : 0;
    const Point at{bounds.x + self.indent(index) + row.x - self.scroll_x_, bounds.y + down};
    const auto mark = [&](Range range, float y, float height, Color color) {
      // Cuts the range down to this row and counts from its start: 5 to 20 in a row from 10 to 16
      // marks 0 to 6 of the line.
      const std::size_t from = std::max(range.start, row.start), to = std::min(range.end, row.end());
      if (from >= to) return;
      // Where both writing directions meet in a row, one range can cover several separate
      // stretches.
      for (const auto& [left, right] : row.line->stretches(from - row.start, to - row.start))
        painter.quad({at.x + left, y, right - left, height}, color);
    };
    // Painted before the text, so that the letters stand on top of the selection.
    mark(self.selection_, at.y, row_height, theme.accent_soft);
    painter.text(row.line, at, row_height, window.text_color());
    // A composition is underlined, one unit thick and 3 above the row's lower edge.
    if (self.marked_) mark(*self.marked_, at.y + row_height - 3, 1, window.text_color());
  }

  Entity<TextInput> input_;
  TextStyle style_;
  bool ready_ = false;
};

// Connects the actions to the methods of the field. The listeners get the field passed in when
// they run, so they capture only values such as edge and direction.
void TextInput::hear_actions(Element& box, const Cx& cx) {
  namespace act = text_input;
  const auto on = [&](Action action, auto f) {
    box.on_action(action, cx.listener([f](TextInput& self, ActionEvent& event, Window&, const Cx& context) {
      f(self, event, context);
    }));
  };
  const auto moves = [&](Action action, Edge edge, int direction, bool selecting) {
    on(action, [=](TextInput& self, ActionEvent&, const Cx& context) {
      self.move(edge, direction, selecting, context);
    });
  };
  const auto erases = [&](Action action, Edge edge, int direction) {
    on(action,
       [=](TextInput& self, ActionEvent&, const Cx& context) { self.erase(edge, direction, context); });
  };
  erases(act::Backspace, Edge::character, -1);
  erases(act::Delete, Edge::character, 1);
  erases(act::DeleteWordLeft, Edge::word, -1);
  erases(act::DeleteWordRight, Edge::word, 1);
  erases(act::DeleteToStart, Edge::text, -1);
  const std::tuple<Action, Action, Edge, int> movements[] = {
      {act::Left, act::SelectLeft, Edge::character, -1},
      {act::Right, act::SelectRight, Edge::character, 1},
      {act::WordLeft, act::SelectWordLeft, Edge::word, -1},
      {act::WordRight, act::SelectWordRight, Edge::word, 1},
      {act::Home, act::SelectHome, Edge::row, -1},
      {act::End, act::SelectEnd, Edge::row, 1},
      {act::TextStart, act::SelectTextStart, Edge::text, -1},
      {act::TextEnd, act::SelectTextEnd, Edge::text, 1},
  };
  // Each entry serves two actions that differ only in whether the selection's fixed end stays.
  for (const auto& [move, select, edge, direction] : movements) {
    moves(move, edge, direction, false);
    moves(select, edge, direction, true);
  }
  const std::tuple<Action, int, bool> rows[] = {
      {act::Up, -1, false}, {act::Down, 1, false}, {act::SelectUp, -1, true}, {act::SelectDown, 1, true}};
  for (const auto& [action, direction, selecting] : rows) {
    on(action, [direction, selecting](TextInput& self, ActionEvent&, const Cx& context) {
      self.move_rows(direction, selecting, context);
    });
  }
  on(act::SelectAll, [](TextInput& self, ActionEvent&, const Cx& context) {
    // Puts the fixed end at 0 first; select_to() then takes the caret to the end of the text.
    self.move_to(0, context);
    self.select_to(self.content_.size(), context);
  });
  on(act::Copy, [](TextInput& self, ActionEvent&, const Cx& context) { self.copy(false, context); });
  on(act::Cut, [](TextInput& self, ActionEvent&, const Cx& context) { self.copy(true, context); });
  on(act::Paste, [](TextInput& self, ActionEvent&, const Cx& context) { self.paste(context); });
  on(act::Undo, [](TextInput& self, ActionEvent&, const Cx& context) { self.undo(false, context); });
  on(act::Redo, [](TextInput& self, ActionEvent&, const Cx& context) { self.undo(true, context); });
  on(act::InsertBreak, [](TextInput& self, ActionEvent&, const Cx& context) {
    // In a single line the action is heard but does nothing.
    if (self.options_.multiline) self.replace(std::nullopt, "\n", context);
  });
  on(act::Submit, [](TextInput& self, ActionEvent&, const Cx& context) {
    if (self.options_.enter_breaks_lines) return self.replace(std::nullopt, "\n", context);
    const std::string_view text = trim_white_space(self.content_);
    // A text of nothing but white space isn't submitted. The field keeps its text after
    // submitting, so emptying it is left to the subscriber.
    if (!text.empty()) context.emit(TextInputEvent{TextInputEvent::submit, std::string(text)});
  });
  // Desktops on Linux open their own palette by their own key.
  on(act::ShowCharacterPalette, [](TextInput&, ActionEvent&, const Cx&) {});
}

void TextInput::wheel(WheelEvent& event, Window& window) {
  // A wheel that counts in lines moves two rows for each; one that counts in pixels moves by its
  // distance in rows.
  const float lines = event.in_lines ? event.delta.y * 2 : event.delta.y / row_height;
  // Rounded away from zero, so that a small movement still scrolls: 5 pixels are 0.23 of a row and
  // become 1. A positive delta goes towards the start.
  const float next = static_cast<float>(first_row_) - (lines > 0 ? std::ceil(lines) : std::floor(lines));
  const auto shown = static_cast<std::size_t>(std::round(bounds_.height / row_height));
  const std::size_t last = rows_.size() - std::min(shown, rows_.size());
  const auto row = static_cast<std::size_t>(std::clamp(next, 0.0F, static_cast<float>(last)));
  // At either end the event isn't stopped, so an element around the field can still use it.
  if (row == first_row_) return;
  // Only the offset is stored; the next draw() works out the row from it. The caret hasn't moved,
  // so that drawing doesn't scroll back to it.
  first_offset_ = rows_[row].start;
  event.stop_propagation();
  window.redraw();
}

Element TextInput::render(Window&, Cx& cx) {
  Box box;
  // Clipping is needed because a line scrolled sideways is painted from left of the field's edge.
  box.width(percent(100)).key_context("TextInput").focus_handle(focus_).cursor(Cursor::text).clip();
  box.font_weight(400).line_height(row_height);
  hear_actions(box, cx);
  box.on_press(cx.listener([](TextInput& self, MouseEvent& event, Window& window, const Cx& context) {
    self.press(event, window, context);
  }));
  // A single line leaves the wheel to whatever is around it.
  if (options_.multiline) {
    box.on_wheel(cx.listener(
        [](TextInput& self, WheelEvent& event, Window& window, const Cx&) { self.wheel(event, window); }));
  }
  Element content;
  // Gets the entity, through which the new content finds the rows and scroll position of the one
  // before.
  content.node().content = std::make_unique<TextInputContent>(cx.entity());
  box.child(content);
  return box;
}

}  // namespace tarv::ui
