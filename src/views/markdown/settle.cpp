/*
 * Cuts and completes Markdown that is still arriving, so that half-written signs don't show.
 * settle looks for the tail, the part that later text can still change, and leaves everything
 * before it as it came. In an open fence at most the last line is held back. Otherwise an
 * undecided last line goes first, then a table's head without its rule, and Marks closes what is
 * still open. Each step works on what the one before has left, so their order matters.
 */
#include "src/views/markdown/document.h"
#include "src/views/markdown/prepare.h"

namespace tarv::markdown {

namespace {

constexpr std::string_view blanks = " \t";

std::string_view trimmed(std::string_view line) {
  const std::size_t start = line.find_first_not_of(blanks);
  if (start == std::string_view::npos) return {};
  return line.substr(start, line.find_last_not_of(" \t\r") + 1 - start);
}

// The text's last paragraph begins at `start`; `fence` is open there.
struct Tail {
  std::size_t start = 0;
  std::string fence;
};
Tail find_tail(std::string_view text) {
  Tail tail;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = std::min(text.size(), text.find('\n', at));
    const std::string_view line = trimmed(text.substr(at, end - at));
    const std::size_t length = fence_length(line);
    // A line without its newline may still grow, so it neither closes a fence nor ends a
    // paragraph. It can open a fence, though.
    const bool is_whole = end < text.size();
    if (!tail.fence.empty()) {
      if (is_whole && length >= tail.fence.size() && line[0] == tail.fence[0] && length == line.size())
        tail = {.start = end + 1};
    } else if (length > 0) {
      tail = {.start = at, .fence = std::string(length, line[0])};
    } else if (line.empty() && is_whole) {
      tail.start = end + 1;
    }
    at = end + 1;
  }
  return tail;
}

// A line that only has signs: it may become a list, a rule, a heading's underline, a fence, a table ...
bool is_undecided(std::string_view line) {
  if (line.find_first_not_of("-=*_#>+`~|: \t[]!<\\") == std::string_view::npos) return true;
  const std::size_t digits = line.find_first_not_of("0123456789");
  // "12" and "12." may become the number of a list's item and wait, while "2024" is shown at once.
  return digits == std::string_view::npos ? line.size() < 4
                                          : digits > 0 && trimmed(line.substr(digits)) == ".";
}

bool is_table_rule(std::string_view line) {
  return line.contains('-') && line.find_first_not_of("-:| \t\r") == std::string_view::npos;
}

// A table's head is one only once the line below it is there.
void hold_table_head(std::string& text, std::size_t start) {
  std::size_t first = start;
  while (first < text.size() && !trimmed(std::string_view(text).substr(first)).starts_with('|')) {
    const std::size_t end = text.find('\n', first);
    if (end == std::string::npos) return;
    first = end + 1;
  }
  const std::size_t second = text.find('\n', first);
  const std::size_t third = second == std::string::npos ? second : text.find('\n', second + 1);
  // The head goes as long as the line below it is missing, empty or a rule without its newline. In
  // "| a |\n| b" it stays, since that second line is no rule.
  if (third == std::string::npos &&
      (second == std::string::npos || is_table_rule(std::string_view(text).substr(second + 1)) ||
       second + 1 == text.size()))
    text.resize(first);
}

// Emphasis, code and links that are open at the end of a paragraph.
class Marks {
 public:
  explicit Marks(std::string& text, std::size_t start) : text_(text) {
    for (std::size_t at = start; at < text_.size();) at = read(at);
  }
  // The link comes first, as it shortens the text and moves the marks: "[**" becomes "**", which
  // is then dropped because nothing follows it.
  void close() {
    if (link_) close_link();
    while (!text_.empty() && !open_.empty() && open_.back().end == text_.size()) {
      text_.resize(text_.size() - open_.back().mark.size());  // nothing is in it yet
      open_.pop_back();
    }
    if (open_.empty()) return;
    // A mark behind a blank would not close anything, so "**a " has to become "**a**".
    const std::size_t end = text_.find_last_not_of(" \t\n");
    text_.resize(end + 1);
    // The innermost mark closes first: "**a _b" becomes "**a _b_**".
    for (; !open_.empty(); open_.pop_back()) {
      const std::string& mark = open_.back().mark;
      // Of "**bold*" the first closing star has arrived.
      if (mark.size() == 2 && text_.ends_with(mark[0]) && open_.back().end < text_.size()) text_.pop_back();
      text_ += mark;
    }
  }

 private:
  struct Open {
    std::string mark;
    // The offset right behind the mark. When it equals the text's size, the mark has no content
    // yet.
    std::size_t end;
  };

  // Handles the sign at this offset and returns where to read on.
  std::size_t read(std::size_t at) {
    const char c = text_[at];
    // The escaped sign is skipped and opens nothing. Behind a last backslash the result lies past
    // the end, which the constructor's loop allows for.
    if (c == '\\') return at + 2;
    if (c == '[') link_ = at;
    if (c == ']' && link_) {
      if (at + 1 < text_.size() && text_[at + 1] == '(') {
        const std::size_t end = text_.find(')', at);
        // The rest is an unfinished address, whose signs are no marks. link_ stays set for
        // close_link.
        if (end == std::string::npos) return text_.size();
        link_.reset();
        return end + 1;
      }
      // At the very end "[a]" may still get its "(", so the link stays open there.
      if (at + 1 < text_.size()) link_.reset();
    }
    if (!std::string_view("*_~`").contains(c)) return at + 1;
    std::size_t end = std::min(text_.size(), text_.find_first_not_of(c, at));
    if (c == '`') return read_code(at, end);
    // At the end of the text a second "~" may follow, so there it goes on to mark.
    if (c == '~' && end - at == 1 && end < text_.size()) return end;  // "~5 ms"
    mark(at, end);
    return end;
  }
  std::size_t read_code(std::size_t at, std::size_t end) {
    const std::string mark = text_.substr(at, end - at);
    // Only a run as long as the opening one ends the code: in "`a``b`" the two signs in the middle
    // are passed over and the last one fits.
    for (std::size_t close = text_.find(mark, end); close != std::string::npos;
         close = text_.find(mark, close)) {
      const std::size_t after = std::min(text_.size(), text_.find_first_not_of('`', close));
      if (after - close == mark.size()) return after;
      close = after;
    }
    // The rest of the text is code, so no other marks are looked for in it.
    open_.push_back({mark, end});
    return text_.size();
  }
  void mark(std::size_t at, std::size_t end) {
    const std::string_view text = text_;
    const auto is_blank = [&](std::size_t i) {
      return i >= text.size() || std::string_view(" \t\n").contains(text[i]);
    };
    const auto is_word = [&](std::size_t i) {
      // A negative char is a byte beyond ASCII and counts as part of a word.
      return i < text.size() && (std::isalnum(static_cast<unsigned char>(text[i])) || text[i] < 0);
    };
    // The "_" in "snake_case" is a plain sign.
    const bool in_word = text[at] == '_' && at > 0 && is_word(at - 1) && is_word(end);
    if (in_word) return;
    std::size_t left = end - at;
    const bool may_close = at > 0 && !is_blank(at - 1);
    // One run can close several marks: "***a" leaves "*" and "**" open, and three more stars take
    // away first 2, then 1.
    while (may_close && left > 0 && !open_.empty() && open_.back().mark[0] == text[at] &&
           open_.back().mark.size() <= left) {
      left -= open_.back().mark.size();
      open_.pop_back();
    }
    // A sign before a blank opens nothing, as in "2 * 3". At the end of the text the next sign
    // isn't known yet, so the mark is kept and close() drops it if it stays empty.
    if (left == 0 || (is_blank(end) && end < text.size())) return;
    if (text[at] == '_' && at > 0 && is_word(at - 1)) return;
    // This may be the first half of a closing mark, as in "**bold*". It must not open a new one,
    // and close() completes it.
    if (end == text.size() && may_close && !open_.empty() && open_.back().mark[0] == text[at]) return;
    // Three signs are a single one around a double one, kept apart so that each can close by
    // itself.
    if (left >= 3) open_.push_back({std::string(1, text[at]), end});
    open_.push_back({std::string(std::min<std::size_t>(left, left == 1 ? 1 : 2), text[at]), end});
  }
  // "[text](https://exa" shows its text.
  void close_link() {
    const std::size_t end = text_.find("](", *link_);
    const std::size_t start = *link_;
    if (end != std::string::npos) {
      text_.resize(end);
    } else if (text_.ends_with(']')) {
      text_.pop_back();
    }
    const bool is_image = start > 0 && text_[start - 1] == '!';
    // An image without its whole address goes altogether, with its "!".
    if (is_image) return text_.resize(start - 1);
    text_.erase(start, 1);
    for (Open& each : open_) {
      // The erased "[" moves the marks behind it: in "[**a" the offset falls from 3 to 2.
      if (each.end > start) each.end--;
    }
  }

  std::string& text_;
  std::vector<Open> open_;
  std::optional<std::size_t> link_;
};

}  // namespace

std::string settle(std::string_view text) {
  std::string out(text);
  const std::size_t last = out.rfind('\n') + 1;
  const std::string_view line = trimmed(std::string_view(out).substr(last));
  Tail tail = find_tail(out);
  // Stars and brackets are plain text in code, so nothing below may touch it. The fence's opening
  // line is never dropped here, hence the comparison with tail.start.
  if (!tail.fence.empty()) {
    // "``" may be the start of the end.
    if (last > tail.start && !line.empty() && line.find_first_not_of(tail.fence[0]) == std::string_view::npos)
      out.resize(last);
    return out;
  }
  if (!line.empty() && is_undecided(line)) out.resize(last);
  tail.start = std::min(tail.start, out.size());
  hold_table_head(out, tail.start);
  Marks(out, tail.start).close();
  return out;
}

}  // namespace tarv::markdown
