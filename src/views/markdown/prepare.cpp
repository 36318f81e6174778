/*
 * Sorts the lines of a Markdown text into code, which is copied unchanged, and paragraphs, which
 * are collected and given to escape as a whole. For each line, read_line measures columns, is_code
 * decides with the state that earlier lines left behind, and add takes what is no code. The lines
 * must therefore come in order, and a waiting paragraph has to be written before the code that
 * follows it.
 */
#include "src/views/markdown/prepare.h"

#include "engine/base/text/text.h"
#include "src/views/markdown/escape.h"

namespace tarv::markdown {

namespace {

// "-", "*", "+" or "12." before a blank; 0 when the line is no list's item.
std::size_t marker_length(std::string_view line) {
  // Up to nine digits may lead: "12. a" gives a length of 3, while "1234567890." is plain text.
  std::size_t end = line.find_first_not_of("0123456789");
  if (end == std::string_view::npos || end > 9) return 0;
  if (!std::string_view(end == 0 ? "-*+" : ".)").contains(line[end])) return 0;
  end++;
  return end == line.size() || std::isspace(static_cast<unsigned char>(line[end])) ? end : 0;
}

struct Line {
  bool is_quoted = false, is_item = false;
  std::size_t indent = 0;   // in columns, behind the quote's signs
  std::size_t content = 0;  // the same for the text of a list's item
  std::string_view text;    // behind all that
};

Line read_line(std::string_view rest) {
  Line line;
  std::size_t column = 0;
  const auto skip_blanks = [&] {
    // A tab leads to the next multiple of four: from column 1 to 4, from 4 to 8.
    for (; rest.starts_with(' ') || rest.starts_with('\t'); rest.remove_prefix(1))
      column = rest[0] == '\t' ? (column / 4 + 1) * 4 : column + 1;
  };
  skip_blanks();
  while (rest.starts_with('>')) {
    line.is_quoted = true;
    rest.remove_prefix(rest.starts_with("> ") ? 2 : 1);
    column = 0;
    skip_blanks();
  }
  line.indent = column;
  // One line may open several lists: "- - a" passes here twice and ends with its content in column
  // 4.
  while (const std::size_t marker = marker_length(rest)) {
    line.is_item = true;
    rest.remove_prefix(marker);
    column += marker;
    skip_blanks();
  }
  line.content = column;
  line.text = text::trim(rest);
  return line;
}

// "|-|-|" is enough for a table.
std::string with_long_dashes(std::string_view line) {
  std::string out;
  for (std::size_t i = 0; i < line.size(); i++) {
    out += line[i];
    // Only the last dash of a run grows, so "|-|-|" becomes "|---|---|".
    if (line[i] == '-' && !line.substr(i + 1).starts_with('-')) out += "--";
  }
  return out;
}

class Preparer {
 public:
  Source read(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
      // The line keeps its newline. Without one, npos shrinks to the last index, and end becomes
      // the text's size.
      const std::size_t end = std::min(text.size() - 1, text.find('\n', at)) + 1;
      const std::string_view raw = text.substr(at, end - at);
      const Line line = read_line(raw);
      if (is_code(line)) {
        end_paragraph();
        out_.text += raw;
      } else {
        add(raw, line);
      }
      at = end;
    }
    end_paragraph();
    return std::move(out_);
  }

 private:
  bool is_code(const Line& line) {
    const std::size_t length = fence_length(line.text);
    if (fence_quoted_ && !line.is_quoted) fence_.clear();  // it ends with its quote
    if (!fence_.empty()) {
      // The closing line needs the same sign, at least the opening length and nothing behind it:
      // "````" closes "```", but "```js" doesn't.
      const bool closes = !line.is_item && length >= fence_.size() && line.text[0] == fence_[0];
      if (closes && length == line.text.size()) fence_.clear();
      return true;
    }
    if (line.text.empty() && !line.is_item) return false;
    // After "- a" list_ is 2, so behind a blank line six columns make code, while four still
    // belong to the item.
    if (may_indent_code_ && line.indent >= list_ + 4) return true;
    if (line.is_item) {
      list_ = line.content;
    } else if (may_indent_code_) {
      // Less indented text leaves the list only after a blank line; in the middle of a paragraph
      // it changes nothing.
      list_ = std::min(list_, line.indent);
    }
    fence_ = std::string(length, length > 0 ? line.text[0] : ' ');
    fence_quoted_ = length > 0 && line.is_quoted;
    return length > 0;
  }

  void add(std::string_view raw, const Line& line) {
    may_indent_code_ = line.text.empty();
    if (line.text.empty()) end_paragraph();
    // "[^1]: note" is a paragraph, not a link's address.
    const std::size_t end = raw.find(']');
    if (raw.starts_with("[^") && end != std::string_view::npos && raw.substr(end).starts_with("]:")) {
      out_.notes.emplace(raw.substr(2, end - 2));
      // The newline parts the note from the text before it, and the backslash makes its "[" a
      // plain sign.
      paragraph_ += "\n\\";
    }
    const bool is_table_rule = raw.contains('|') && raw.contains('-') &&
                               raw.find_first_not_of("|:- \t\r\n") == std::string_view::npos;
    paragraph_ += is_table_rule ? with_long_dashes(raw) : std::string(raw);
  }
  void end_paragraph() {
    out_.text += escape(paragraph_);
    paragraph_.clear();
  }

  Source out_;
  std::string paragraph_;
  std::string fence_;  // the open one
  bool fence_quoted_ = false;
  bool may_indent_code_ = true;  // not in the middle of a paragraph
  std::size_t list_ = 0;         // the column of the open list's text
};

}  // namespace

std::size_t fence_length(std::string_view line) {
  if (!line.starts_with("```") && !line.starts_with("~~~")) return 0;
  const std::size_t length = std::min(line.size(), line.find_first_not_of(line[0]));
  return line[0] == '`' && line.substr(length).contains('`') ? 0 : length;  // "```a```" is code in a line
}

Source prepare(std::string_view text) {
  return Preparer().read(text);
}

}  // namespace tarv::markdown
