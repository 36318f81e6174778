/*
 * Holds the text of an input field as UTF-8 bytes and carries out edits, caret moves, selection,
 * pasting and dragging on it. Selection, composition and undo entries are byte offsets into that
 * one string, so they hold only for the text they were taken from. An edit is first recorded for
 * undo, then spliced into the text and the row layout together, and then announced to subscribers.
 * Deleting selects what is to go and replaces it with nothing, so it takes the same path as
 * typing. Moves by row rely on the latest layout and go to the start or end of the text when it is
 * out of date.
 */
#include "src/ui/text_input.h"

#include "engine/base/files/home.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/ui/unicode.h"

namespace tarv::ui {

namespace {

constexpr std::size_t most_undone = 1000;  // edits kept
constexpr std::size_t most_undone_bytes = 32 << 20;
constexpr std::size_t longest_scan = 4096;  // bytes around the caret that are searched for boundaries

// Punctuation and symbols beyond ASCII: dashes, quotes, arrows, the full stops of Chinese, emoji.
bool is_mark(char32_t c) {
  // Both ends of a range belong to it. The gaps are deliberate members of words: 0xAA, 0xB5 and
  // 0xBA, for example, are letters and stay out of the table.
  static constexpr std::pair<char32_t, char32_t> marks[] = {
      {0x80, 0xA9},       {0xAB, 0xB1},      {0xB4, 0xB4},     {0xB6, 0xB8},     {0xBB, 0xBB},
      {0xBF, 0xBF},       {0xD7, 0xD7},      {0xF7, 0xF7},     {0x2000, 0x206F}, {0x20A0, 0x20CF},
      {0x2190, 0x245F},   {0x2500, 0x2775},  {0x2794, 0x2BFF}, {0x3000, 0x3004}, {0x3008, 0x3020},
      {0xFE00, 0xFE6F},   {0xFF00, 0xFF0F},  {0xFF1A, 0xFF20}, {0xFF3B, 0xFF40}, {0xFF5B, 0xFF65},
      {0x1F000, 0x1F0FF}, {0x1F300, 0x1FAFF}};
  return std::ranges::any_of(marks, [c](const auto& range) { return c >= range.first && c <= range.second; });
}

// One letter, digit or unlisted character beyond ASCII is enough, so "don't" is a word while a run
// of spaces or "--" is not.
bool is_word(std::string_view segment) {
  for (std::size_t at = 0; at < segment.size();) {
    const auto next = utf8::decodeAt(segment, at);
    const bool ascii = next.point < 0x80;
    if (ascii ? text::isLetter(segment[at]) || text::isDigit(segment[at]) : !is_mark(next.point)) return true;
    at += next.length;
  }
  return false;
}

// A space counts too, which lets it join the word before it in the undo history. An emoji of two
// UTF-16 units doesn't count, nor does an empty text, so a deletion never joins.
bool is_letter(std::string_view text) {
  return utf16_length(text) == 1 && text != "\n";
}

}  // namespace

TextInput::TextInput(std::string placeholder, Options options)
    : placeholder_(std::move(placeholder)), options_(options) {}

Entity<TextInput> TextInput::create(App& app, std::string placeholder, Options options) {
  return app.create<TextInput>([&](const Cx&) { return TextInput(std::move(placeholder), options); });
}

// One asterisk for each byte, not for each character, so that offsets into the shown text and into
// content_ are the same: "é" shows as two.
std::string TextInput::display_text() const {
  return options_.masked ? std::string(content_.size(), '*') : content_;
}

void TextInput::changed(const Cx& cx) const {
  cx.emit(TextInputEvent{});
  cx.notify();
}

void TextInput::set_text(std::string text, const Cx& cx) {
  // This needs the old length and the new one, so it comes before the text is moved into place.
  rows_.edited(0, content_.size(), text.size());
  content_ = std::move(text);
  selection_ = {content_.size(), content_.size()};
  reversed_ = joins_ = false;
  marked_.reset();
  // The recorded edits hold offsets into the old text and can't be applied to the new one.
  undo_.clear();
  redo_.clear();
  changed(cx);
}

// The nearest boundary before or after an offset. Only the line around it is searched, and of a long line a
// part.
std::size_t TextInput::boundary(std::size_t offset, int direction, Boundary kind, App& app) const {
  if (direction < 0 && offset == 0) return 0;
  if (direction > 0 && offset >= content_.size()) return content_.size();
  // An offset of 10000 in a long text gives a window from 5904 to 14096. Both ends then move
  // outwards until neither splits a character.
  std::size_t from = offset > longest_scan ? offset - longest_scan : 0,
              to = std::min(content_.size(), offset + longest_scan);
  while (is_inside_character(content_, from)) from--;
  while (is_inside_character(content_, to)) to++;
  const std::string_view part = std::string_view(content_).substr(from, to - from);
  const std::vector<std::size_t> marks = app.text().boundaries(part, kind);
  // Two neighbouring marks enclose a segment. Among graphemes each one counts; among words those
  // of spaces and punctuation are passed over.
  const auto is_word = [&](std::size_t i) {
    return kind == Boundary::grapheme || ui::is_word(part.substr(marks[i], marks[i + 1] - marks[i]));
  };
  // Backwards the start of a segment counts. With "one two" and marks 0, 3, 4, 7, going back from
  // 4 skips the space at 3 and ends at 0.
  if (direction < 0) {
    for (std::size_t i = marks.size() - 1; i-- > 0;) {
      if (from + marks[i] < offset && is_word(i)) return from + marks[i];
    }
    // Without a word in the window the caret still gets as far as the window's edge, and the next
    // move goes on from there.
    return from;
  }
  for (std::size_t i = 0; i + 1 < marks.size(); i++) {
    if (from + marks[i + 1] > offset && is_word(i)) return from + marks[i + 1];
  }
  return to;
}

// Only computes where the caret would go; move() and erase() decide what to do with it.
std::size_t TextInput::target(Edge edge, int direction, App& app) const {
  switch (edge) {
    case Edge::character:
      return boundary(cursor(), direction, Boundary::grapheme, app);
    case Edge::word:
      return boundary(cursor(), direction, Boundary::word, app);
    case Edge::row:
      if (options_.multiline && rows_.is_current()) {
        const std::size_t row = rows_.at(cursor());
        const std::size_t start = rows_[row].start, end = rows_[row].end();
        if (direction < 0) return start;
        // At a soft wrap the row's very end belongs to the next row.
        const bool wraps = row + 1 < rows_.size() && rows_[row + 1].start == end;
        return wraps ? boundary(end, -1, Boundary::grapheme, app) : end;
      }
      // A single line, or rows that are out of date, make Home and End mean the whole text.
      [[fallthrough]];
    case Edge::text:
      return direction < 0 ? 0 : content_.size();
  }
  return cursor();
}

std::size_t TextInput::caret_at(std::size_t offset) const {
  offset = std::min(offset, content_.size());
  while (is_inside_character(content_, offset)) offset--;
  return offset;
}

void TextInput::move_to(std::size_t offset, const Cx& cx) {
  offset = caret_at(offset);
  selection_ = {offset, offset};
  // Clearing joins_ makes a letter typed after a caret move start its own undo step.
  reversed_ = joins_ = false;
  column_.reset();
  cx.notify();
}

void TextInput::select_to(std::size_t offset, const Cx& cx) {
  (reversed_ ? selection_.start : selection_.end) = caret_at(offset);
  // The caret has crossed the fixed end. With 5 to 8 selected and the caret at 8, selecting to 2
  // gives 5 to 2, which becomes 2 to 5 with the caret at its start.
  if (selection_.end < selection_.start) {
    std::swap(selection_.start, selection_.end);
    reversed_ = !reversed_;
  }
  joins_ = false;
  column_.reset();
  cx.notify();
}

void TextInput::move(Edge edge, int direction, bool selecting, const Cx& cx) {
  // Left is where the caret goes, also in text that runs the other way.
  const bool sideways = edge == Edge::character || edge == Edge::word;
  if (sideways && rows_.is_current() && rows_.is_rtl(rows_.at(cursor()))) direction = -direction;
  if (selecting) return select_to(target(edge, direction, cx), cx);
  // With something selected, Left and Right only collapse the selection to that side.
  if (edge == Edge::character && !selection_.is_empty())
    return move_to(direction < 0 ? selection_.start : selection_.end, cx);
  if (edge == Edge::word) reversed_ = direction < 0;  // a word move starts at the selection's own end
  move_to(target(edge, direction, cx), cx);
}

// Only the sign of `rows` counts: each call moves by one row, and beyond the first or last row to
// the very start or end.
void TextInput::move_rows(int rows, bool selecting, const Cx& cx) {
  const bool known = options_.multiline && rows_.is_current();
  const std::size_t row = known ? rows_.at(cursor()) : 0;
  if (!known || (rows < 0 ? row == 0 : row + 1 >= rows_.size())) return move(Edge::text, rows, selecting, cx);
  // An x kept from the previous vertical move wins, so that passing a short row doesn't lose the
  // column. It includes the indent, which may differ from row to row.
  const float x = column_.value_or(indent(row) + rows_.x_for(cursor()));
  const std::size_t next = rows < 0 ? row - 1 : row + 1;
  std::size_t offset = rows_.closest(next, x - indent(next));
  // The end of a softly wrapped row is also the start of the row after it, where the caret would
  // appear. One grapheme back keeps it on the wanted row.
  const bool wraps = next + 1 < rows_.size() && rows_[next + 1].start == offset && offset > rows_[next].start;
  if (wraps) offset = boundary(offset, -1, Boundary::grapheme, cx);
  if (selecting) {
    select_to(offset, cx);
  } else {
    move_to(offset, cx);
  }
  // Set last, because move_to() and select_to() clear it.
  column_ = x;
}

void TextInput::splice(std::size_t start, std::size_t removed, std::string_view text) {
  rows_.edited(start, removed, text.size());
  content_.replace(start, removed, text);
}

// Letters typed one after the other are undone together, a word at a time; so is a composition.
void TextInput::remember(Range target, std::string_view text) {
  // A new edit changes the text that the undone ones were measured against.
  redo_.clear();
  // The next stage of a composition replaces exactly the marked text, so the latest entry keeps
  // what was there before it and only its inserted text changes.
  if (marked_ == target && !undo_.empty() && undo_.back().start == target.start) {
    undo_.back().inserted = text;
  } else {
    // Typing "ab cd" makes two groups, "ab " and "cd": a letter after a space starts a new one, a
    // further space doesn't.
    const bool follows = joins_ && is_letter(text) && !undo_.empty() &&
                         undo_.back().start + undo_.back().inserted.size() == target.start &&
                         !(text != " " && undo_.back().inserted.ends_with(' '));
    if (!follows) group_++;
    undo_.push_back({target.start, content_.substr(target.start, target.end - target.start),
                     std::string(text), selection_, group_});
  }
  // A composition that was given up has changed nothing.
  if (undo_.back().removed.empty() && undo_.back().inserted.empty()) undo_.pop_back();
  // Counts back from the newest edit. The one that crosses the byte limit is still kept, so even a
  // huge paste can be undone.
  std::size_t oldest = undo_.size(), bytes = 0;
  while (oldest > 0 && undo_.size() - oldest < most_undone && bytes < most_undone_bytes) {
    oldest--;
    bytes += undo_[oldest].removed.size() + undo_[oldest].inserted.size();
  }
  undo_.erase(undo_.begin(), undo_.begin() + static_cast<std::ptrdiff_t>(oldest));
}

void TextInput::edit(Range target, std::string_view text) {
  // Has to come before the splice, as it reads the text about to be removed and the selection
  // before the edit.
  remember(target, text);
  splice(target.start, target.end - target.start, text);
  const std::size_t end = target.start + text.size();
  selection_ = {end, end};
  reversed_ = false;
  column_.reset();
  joins_ = target.is_empty() && is_letter(text);
}

void TextInput::replace(std::optional<Range> range, std::string_view text, const Cx& cx) {
  edit(range ? *range : marked_.value_or(selection_), text);
  // The mark is dropped only after the edit, which compares it with the target to recognise a
  // composition being committed.
  marked_.reset();
  changed(cx);
}

void TextInput::undo(bool again, const Cx& cx) {
  auto &from = again ? redo_ : undo_, &to = again ? undo_ : redo_;
  if (from.empty()) return;
  const std::uint64_t group = from.back().group;
  // Entries of a group lie next to each other on the stack, so this takes back the whole group,
  // newest first.
  while (!from.empty() && from.back().group == group) {
    Edit edit = std::move(from.back());
    from.pop_back();
    const Range before = selection_;
    splice(edit.start, edit.inserted.size(), edit.removed);
    selection_ =
        again ? Range{edit.start + edit.removed.size(), edit.start + edit.removed.size()} : edit.selection;
    // Swapped, the entry serves the other direction with the same splice. "ab" inserted at 3 is
    // undone by removing 2 bytes there; redoing puts them back and leaves the caret at 5.
    std::swap(edit.removed, edit.inserted);
    if (again) edit.selection = before;
    to.push_back(std::move(edit));
  }
  reversed_ = joins_ = false;
  marked_.reset();
  changed(cx);
}

void TextInput::erase(Edge edge, int direction, const Cx& cx) {
  if (selection_.is_empty() && !marked_) {
    const std::size_t to = target(edge, direction, cx);
    if (to == cursor()) return cx.app().platform().beep();
    // The selection is what undo restores, so deleted text comes back selected.
    select_to(to, cx);
  }
  replace(std::nullopt, "", cx);
}

void TextInput::copy(bool cut, const Cx& cx) {
  // Masked text stays out of the clipboard, and a cut then removes nothing either.
  if (selection_.is_empty() || options_.masked) return;
  cx.app().platform().set_clipboard(
      {content_.substr(selection_.start, selection_.end - selection_.start), {}, {}});
  if (cut) replace(std::nullopt, "", cx);
}

void TextInput::paste(const Cx& cx) {
  const ClipboardItem item = cx.app().platform().clipboard();
  if (!item.images.empty()) return save_image(item.images.front(), cx);
  const std::string pasted = item.plain_text();
  if (pasted.empty()) return;
  std::string text;
  text.reserve(pasted.size());
  for (std::size_t i = 0; i < pasted.size(); i++) {
    const bool breaks = pasted[i] == '\n' || pasted[i] == '\r';
    // Whether this is a break was settled above, so skipping to the second half of "\r\n" still
    // adds just one.
    if (pasted[i] == '\r' && i + 1 < pasted.size() && pasted[i + 1] == '\n') i++;
    text += !breaks ? pasted[i] : options_.multiline ? '\n' : ' ';
  }
  replace(std::nullopt, text, cx);
}

void TextInput::save_image(const ClipboardImage& image, const Cx& cx) {
  // "image/png" gives "png"; a type without a slash is taken whole, since npos + 1 is 0.
  std::string extension = image.mime.substr(image.mime.rfind('/') + 1);
  if (extension == "svg+xml") extension = "svg";
  const std::string folder = resolveHomeFolder(env::homeDir().value_or(""), {"attachments"});
  const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(
      std::chrono::system_clock::now().time_since_epoch());
  const std::string path =
      folder + "/pasted-" + std::to_string(std::max<std::int64_t>(0, now.count())) + "." + extension;
  if (!fs::makePathRecursive(folder) || !fs::writeFile(fs::here, path, image.bytes, 0600)) return;
  // Sent only once the file is written. The text stays as it is, and the path goes to the
  // subscribers.
  cx.emit(TextInputEvent{TextInputEvent::image_pasted, path});
}

void TextInput::press(const MouseEvent& event, Window& window, const Cx& cx) {
  window.focus(focus_);
  selecting_ = true;
  const std::size_t index = index_for_point(event.position);
  if (event.clicks >= 3) {
    move_to(0, cx);
    select_to(content_.size(), cx);
  } else if (event.clicks == 2) {
    // The word under the pointer; between two words, both.
    const std::size_t before =
        std::min(boundary(std::min(index + 1, content_.size()), -1, Boundary::word, cx), index);
    // In "one two" a double click at 4 looks back from 5 and finds 4; looking back from 4 itself
    // would take in "one" as well.
    const std::size_t after = std::max(boundary(index, 1, Boundary::word, cx), index);
    move_to(before, cx);
    select_to(after, cx);
  } else if (event.modifiers.shift) {
    select_to(index, cx);
  } else {
    move_to(index, cx);
  }
}

// Beyond the field's edges the text goes on by itself, for as long as the button is held.
void TextInput::drag(Point to, const Cx& cx) {
  // Kept for follow_drag(), which runs while the pointer rests and no event brings its place.
  dragged_to_ = to;
  select_to(index_for_point(to), cx);
  if (bounds_.contains(to) || !drag_.is_done()) return;
  drag_ = start_task(cx.app(), [&app = cx.app(), self = cx.weak()]() -> Task<> {
    for (bool more = true; more;) {
      co_await wait_ms(app, 50);
      // Reset before each round, so the loop ends if the update doesn't get to run the function.
      more = false;
      self.update(app, [&](TextInput& text, const Cx& there) { more = text.follow_drag(there); });
    }
  });
}

bool TextInput::follow_drag(const Cx& cx) {
  if (!selecting_ || bounds_.contains(dragged_to_)) return false;
  const float away = std::max(bounds_.y - dragged_to_.y, dragged_to_.y - bounds_.bottom());
  // The further away, the faster: 50 below the field reaches up to 3 rows beyond it, and 80 or
  // more reaches 5. A pointer that is only beside the field gives 1.
  const std::size_t index = index_for_point(dragged_to_, std::clamp(static_cast<int>(away / 20) + 1, 1, 5));
  if (index != cursor()) select_to(index, cx);
  // Goes on even when the caret couldn't move, as the pointer may still wander to the other side.
  return true;
}

}  // namespace tarv::ui
