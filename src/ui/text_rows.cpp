#include "src/ui/text_rows.h"

namespace tarv::ui {

namespace {

constexpr std::size_t longest_whole = 32 << 10;  // bytes of a line that is laid out in one go
constexpr std::size_t piece = 4 << 10;           // of a longer one

// Near `wanted`, after a blank if there is one.
std::size_t cut_near(std::string_view text, std::size_t wanted) {
  const std::size_t blank = text.rfind(' ', wanted);
  if (blank != text.npos && blank + piece / 2 > wanted) return blank + 1;
  while (wanted < text.size() && (static_cast<unsigned char>(text[wanted]) & 0xC0) == 0x80) wanted++;
  return wanted;
}

}  // namespace

void TextRows::edited(std::size_t start, std::size_t removed, std::size_t inserted) {
  if (!stale_) stale_ = Stale{start, start + removed, 0};
  stale_->start = std::min(stale_->start, start);
  stale_->end = std::max(stale_->end, start + removed) - removed + inserted;
  stale_->grown += inserted - removed;
}

std::size_t TextRows::at(std::size_t offset) const {
  const auto after = std::ranges::upper_bound(rows_, offset, {}, &Row::start);
  return static_cast<std::size_t>(std::max<std::ptrdiff_t>(1, after - rows_.begin()) - 1);
}

void TextRows::lay_out(std::string_view text, std::optional<float> width, const Font& font,
                       TextSystem& system) {
  if (width_ != width || font_ != font || rows_.empty()) {
    width_ = width;
    font_ = font;
    rows_.clear();
    stale_ = Stale{0, text.size(), 0};
  }
  if (!stale_) return;
  const Stale stale = *std::exchange(stale_, std::nullopt);

  // Back to where the line begins. In a very long one the row above is enough: words may move up there.
  std::size_t first = 0, line = 0, start = 0;
  if (!rows_.empty()) {
    std::size_t begin = first = at(stale.start);
    while (!begins_line(begin)) begin--;
    line = rows_[begin].start;
    if (std::min(text.find('\n', line), text.size()) - line <= longest_whole) {
      first = begin;
    } else if (first > begin) {
      first--;
    }
    start = rows_[first].start;
  }

  // Further down the old rows hold again, at another offset.
  std::size_t old = first;
  const auto next_old = [&](std::size_t least) {
    while (old < rows_.size() &&
           (rows_[old].start < stale.end - stale.grown || rows_[old].start + stale.grown < least))
      old++;
    return old < rows_.size() ? rows_[old].start + stale.grown : std::string::npos;
  };
  std::vector<Row> fresh;
  std::size_t line_end = std::min(text.find('\n', line), text.size());
  for (bool meets = false; !meets;) {
    const bool whole = line_end - line <= longest_whole;
    std::size_t end = line_end;
    if (!whole && end - start > 2 * piece) {
      end = cut_near(text, start + piece);
      if (const auto next = next_old(start + 1); !width && next < start + 2 * piece) end = next;
    }
    const std::string_view part = text.substr(start, end - start);
    std::vector<Line> lines =
        width ? system.shape_text(part, font, {}, *width) : std::vector<Line>{system.shape_line(part, font)};
    if (end < line_end && lines.size() > 1) lines.pop_back();  // it goes on in the next part
    for (const Line& one : lines) {
      const std::size_t at = start + one->start;
      meets = !whole && next_old(at) == at;
      if (meets) break;
      fresh.push_back({at, one});
    }
    if (meets) break;
    start = fresh.back().end();
    if (start < line_end) continue;
    if (!width || line_end == text.size()) {
      old = rows_.size();
      break;
    }
    line = start = line_end + 1;
    line_end = std::min(text.find('\n', start), text.size());
    meets = next_old(start) == start && begins_line(old);
  }
  for (std::size_t i = old; stale.grown != 0 && i < rows_.size(); i++) rows_[i].start += stale.grown;
  replace(first, old, std::move(fresh));
  if (!width) place_pieces();
}

void TextRows::replace(std::size_t first, std::size_t last, std::vector<Row> fresh) {
  const auto to = rows_.begin() + static_cast<std::ptrdiff_t>(first);
  const auto same = static_cast<std::ptrdiff_t>(std::min(last - first, fresh.size()));
  std::move(fresh.begin(), fresh.begin() + same, to);
  rows_.erase(to + same, rows_.begin() + static_cast<std::ptrdiff_t>(last));
  rows_.insert(rows_.begin() + static_cast<std::ptrdiff_t>(first) + same,
               std::make_move_iterator(fresh.begin() + same), std::make_move_iterator(fresh.end()));
}

void TextRows::place_pieces() {
  float x = 0;
  for (Row& row : rows_) {
    row.x = x;
    x += row.line->width;
  }
  if (!rows_.front().line->is_rtl) return;
  for (Row& row : rows_) row.x = x - row.x - row.line->width;
}

float TextRows::width() const {
  return std::max(rows_.front().x + rows_.front().line->width, rows_.back().x + rows_.back().line->width);
}

float TextRows::x_for(std::size_t offset) const {
  const Row& row = rows_[at(offset)];
  return row.x + row.line->x_for_index(std::min(offset - row.start, row.line->length));
}

std::size_t TextRows::closest(std::size_t row, float x) const {
  if (!width_) {
    const auto holds = [x](const Row& one) { return x >= one.x && x < one.x + one.line->width; };
    const auto found = std::ranges::find_if(rows_, holds);
    const bool at_start = (x < 0) != rows_.front().line->is_rtl;
    row = found != rows_.end() ? static_cast<std::size_t>(found - rows_.begin())
          : at_start           ? 0
                               : rows_.size() - 1;
  }
  return rows_[row].start + rows_[row].line->closest_index(x - rows_[row].x);
}

}  // namespace tarv::ui
