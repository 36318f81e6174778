/*
 * Keeps a text as a sorted list of rows, each with a start, a length and, once laid out, its line,
 * so that a long text costs only what is laid out near one offset. edited() gathers edits, and the
 * next lay_out() takes the new text, lets forget() put plain rows where the edits were and has
 * shape() lay out those around the offset. With a width, lines wrap into rows; without one, only
 * the first line counts and its rows are pieces side by side. The questions about places, x_for(),
 * width() and closest(), are for after lay_out().
 */
#include "src/ui/text_rows.h"

#include "src/ui/unicode.h"

namespace tarv::ui {

namespace {

constexpr std::size_t longest_whole = 8 << 10;  // bytes of a line that is laid out in one go
constexpr std::size_t piece = 2 << 10;          // of a longer one
constexpr std::size_t most_around = 12;         // rows laid out above and below what is asked for

std::size_t line_end(std::string_view text, std::size_t from) {
  // Without a further line break find() gives npos, which the minimum turns into the end of the
  // text.
  return std::min(text.find('\n', from), text.size());
}

// Near `wanted`, after a blank if there is one.
std::size_t cut_near(std::string_view text, std::size_t wanted) {
  if (wanted >= text.size()) return text.size();
  const std::size_t blank = text.rfind(' ', wanted);
  // A blank counts if it is less than 1024 bytes back. For 2048, one at 1500 gives a cut at 1501,
  // but one at 1000 is too far.
  if (blank != text.npos && blank + piece / 2 > wanted) return blank + 1;
  while (is_inside_character(text, wanted)) wanted++;
  return wanted;
}

}  // namespace

// Joins edits into one range, with start and end in the newest text. Inserting 3 bytes at 10 gives
// 10..13, grown by 3; then removing 2 at 4 gives 4..11, grown by 1. The old end is still end -
// grown = 10. A difference below zero wraps around and comes right in the sum.
void TextRows::edited(std::size_t start, std::size_t removed, std::size_t inserted) {
  if (!stale_) stale_ = Stale{start, start + removed, 0};
  stale_->start = std::min(stale_->start, start);
  stale_->end = std::max(stale_->end, start + removed) - removed + inserted;
  stale_->grown += inserted - removed;
}

// The last row that starts at or before the offset. With starts 0, 4 and 8, offset 7 is in row 1;
// offsets past the end give the last row, and an empty list gives 0.
std::size_t TextRows::at(std::size_t offset) const {
  const auto after = std::ranges::upper_bound(rows_, offset, {}, &Row::start);
  return static_cast<std::size_t>(std::max<std::ptrdiff_t>(1, after - rows_.begin()) - 1);
}

void TextRows::lay_out(std::string_view text, std::optional<float> width, const Font& font,
                       TextSystem& system, std::size_t around) {
  if (!width) text = text.substr(0, text.find('\n'));
  // Another width or font makes every laid out line useless, so all rows go and the whole text
  // counts as edited.
  if (width_ != width || font_ != font || rows_.empty()) {
    width_ = width;
    font_ = font;
    rows_.clear();
    stale_ = Stale{0, text.size(), 0};
  }
  if (stale_) forget(*std::exchange(stale_, std::nullopt), text);
  const std::size_t margin = width ? most_around : 1;
  // Rows that are laid out become more: what is asked for is looked up each time.
  for (std::size_t i = 0; i <= margin; i++) {
    const std::size_t row = at(around) + i;
    if (row < rows_.size() && !rows_[row].line)
      shape(row, std::max(around, rows_[row].start), true, text, system);
  }
  // Upwards a row is laid out from its end and may not flow on, which would disturb the rows below
  // that are already done.
  for (std::size_t i = 1; i <= margin && at(around) >= i; i++) {
    const std::size_t row = at(around) - i;
    if (!rows_[row].line) shape(row, rows_[row].end(), false, text, system);
  }
}

// Puts rows that are not laid out in the place of those that an edit has touched.
void TextRows::forget(const Stale& stale, std::string_view text) {
  std::size_t first = 0, last = rows_.size(), start = 0;
  if (!rows_.empty()) {
    // Whole lines. Of a very long one the row above the edit is enough: words may move up there.
    std::size_t begin = first = at(stale.start);
    while (!begins_line(begin)) begin--;
    const bool is_long = line_end(text, rows_[begin].start) - rows_[begin].start > longest_whole;
    if (!is_long) {
      first = begin;
    } else if (first > begin) {
      first--;
    }
    start = rows_[first].start;
    // The rows still have their old offsets, so the end of the edit is taken back to those as
    // well.
    const std::size_t old_end = stale.end - stale.grown;
    for (last = std::max(first + 1, at(old_end)); last < rows_.size(); last++) {
      const std::size_t now = rows_[last].start + stale.grown;
      if (rows_[last].start < old_end || now == 0) continue;
      // A row below can stay if it still starts a line in the new text; in a very long line any
      // row past the edit will do.
      if (begins_line(last) ? text[now - 1] == '\n' : is_long) break;
    }
  }
  for (std::size_t i = last; i < rows_.size(); i++) rows_[i].start += stale.grown;
  // One past the end, so that an empty last line gets a row: "a\n" gives rows at 0 and 2, the
  // second of length 0.
  const std::size_t end = last < rows_.size() ? rows_[last].start : text.size() + 1;
  std::vector<Row> fresh;
  while (start < end) {
    const std::size_t stop = std::min(line_end(text, start), end);
    fresh.push_back({start, stop - start, nullptr});
    start = stop + 1;
  }
  replace(first, last, std::move(fresh));
  if (!width_) place_pieces();
}

// Lays out a row, of a very long one the part near an offset. Its text may flow on into the rows below.
void TextRows::shape(std::size_t row, std::size_t near, bool flows, std::string_view text,
                     TextSystem& system) {
  const std::size_t limit = line_end(text, rows_[row].start);
  const bool whole = begins_line(row) && rows_[row].end() == limit && rows_[row].length <= longest_whole;
  if (!whole && near > rows_[row].start + piece) {
    const std::size_t cut = cut_near(text, near - piece), end = rows_[row].end();
    rows_[row].length = cut - rows_[row].start;
    rows_.insert(rows_.begin() + static_cast<std::ptrdiff_t>(++row), Row{cut, end - cut, nullptr});
  }
  const Row old = rows_[row];
  std::size_t end = old.end();
  if (!whole && old.length > 3 * piece) {
    end = cut_near(text, old.start + 3 * piece);
  } else if (flows && width_ && end < limit) {
    end = std::min(limit, cut_near(text, end + piece));
  }
  const std::string_view part = text.substr(old.start, end - old.start);
  std::vector<Line> lines = width_ ? system.shape_text(part, font_, {}, *width_)
                                   : std::vector<Line>{system.shape_line(part, font_)};
  // The text was cut at a new place, so the last line may lack words that belong to it. It is
  // dropped, unless it is the only one, and its text is left for later.
  const bool goes_on = width_ && end < limit && end != old.end();
  if (goes_on && lines.size() > 1) lines.pop_back();

  std::size_t next = row + 1, done = old.start;  // the first row that stays
  std::vector<Row> fresh;
  for (const Line& line : lines) {
    const std::size_t start = old.start + line->start;
    while (next < rows_.size() && rows_[next].start < start) next++;
    // From here the old breaks hold again. With old starts 0, 30 and 60 and new ones 0, 25 and 60,
    // the first two rows are replaced and the one at 60 stays.
    if (start > old.start && next < rows_.size() && rows_[next].start == start) break;
    fresh.push_back({start, line->length, line});
    done = fresh.back().end();
  }
  while (next < rows_.size() && rows_[next].start < done) next++;
  const std::size_t rest = std::min(limit, next < rows_.size() ? rows_[next].start : limit);
  // What lies between the new lines and the first row that stays becomes a row that is not laid
  // out, so that no text is lost.
  if (done < rest) fresh.push_back({done, rest - done, nullptr});
  replace(row, next, std::move(fresh));
  if (!width_) place_pieces();
}

// Overwrites as many rows as both sides have, then erases or inserts the difference: three rows
// replaced by five are three moves and one insertion of two. The position is worked out anew for
// the insertion, as erasing invalidates iterators.
void TextRows::replace(std::size_t first, std::size_t last, std::vector<Row> fresh) {
  const auto to = rows_.begin() + static_cast<std::ptrdiff_t>(first);
  const auto same = static_cast<std::ptrdiff_t>(std::min(last - first, fresh.size()));
  std::move(fresh.begin(), fresh.begin() + same, to);
  rows_.erase(to + same, rows_.begin() + static_cast<std::ptrdiff_t>(last));
  rows_.insert(rows_.begin() + static_cast<std::ptrdiff_t>(first) + same,
               std::make_move_iterator(fresh.begin() + same), std::make_move_iterator(fresh.end()));
}

// Those that are not laid out are guessed.
float TextRows::piece_width(const Row& row) const {
  return row.line ? row.line->width : static_cast<float>(row.length) * font_.size / 2;
}

void TextRows::place_pieces() {
  float x = 0;
  for (Row& row : rows_) {
    row.x = x;
    x += piece_width(row);
  }
  const auto known = std::ranges::find_if(rows_, [](const Row& row) { return row.line != nullptr; });
  if (known == rows_.end() || !known->line->is_rtl) return;
  // Right to left, the first piece goes to the far right: widths of 100 and 50 were placed at 0
  // and 100, and now stand at 50 and 0.
  for (Row& row : rows_) row.x = x - row.x - piece_width(row);
}

float TextRows::width(std::size_t row) const {
  if (width_) return piece_width(rows_[row]);
  // Without wrapping this is the whole line, whichever row is asked for. Its right edge belongs to
  // the last piece, or to the first when the text runs right to left.
  return std::max(rows_.front().x + piece_width(rows_.front()), rows_.back().x + piece_width(rows_.back()));
}

float TextRows::x_for(std::size_t offset) const {
  const Row& row = rows_[at(offset)];
  // An offset on the line break is held to the end of the row. A row that is not laid out gives
  // its left edge.
  return row.x + (row.line ? row.line->x_for_index(std::min(offset - row.start, row.length)) : 0);
}

std::size_t TextRows::closest(std::size_t row, float x) const {
  if (!width_) {
    float distance = std::numeric_limits<float>::infinity();
    for (std::size_t i = 0; i < rows_.size(); i++) {
      // Zero within the piece, otherwise the gap to its nearer edge. The row passed in is replaced
      // by the nearest piece, the earlier one if two are equally near.
      const float away = std::max({rows_[i].x - x, x - rows_[i].x - piece_width(rows_[i]), 0.0F});
      if (away < distance) row = i, distance = away;
    }
  }
  return rows_[row].start + (rows_[row].line ? rows_[row].line->closest_index(x - rows_[row].x) : 0);
}

}  // namespace tarv::ui
