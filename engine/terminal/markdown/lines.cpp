/*
 * Tells what kind of block a line begins. The parsers keep no state and look at one line only;
 * closesFence also needs the fence that openingFence returned. Results hold views into the line,
 * so it has to outlive them. isPlainText is built from several of the others and changes with
 * them.
 */
#include "engine/terminal/markdown/lines.h"

#include "engine/base/text/text.h"
#include "engine/terminal/markdown/inline_scan.h"

namespace tarv::terminal {
namespace {

constexpr std::string_view bullet = "•";

std::string_view trimEnd(std::string_view line) {
  // For a line of blanks the search gives npos, and adding 1 makes that 0: the result is empty.
  return line.substr(0, line.find_last_not_of(" \t") + 1);
}

std::size_t runLength(std::string_view text) {
  return text.empty() ? 0 : std::min(text.find_first_not_of(text[0]), text.size());
}

// The length of the marker that begins a list item; 0 when none does.
std::size_t markerLength(std::string_view text) {
  if (text.starts_with(bullet)) return bullet.size();
  if (!text.empty() && std::string_view("-*+").contains(text[0])) return 1;
  const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  // One to nine digits count, followed by "." or ")": "12." has length 3, "12" alone is no marker.
  const bool ends =
      digits > 0 && digits < 10 && digits < text.size() && (text[digits] == '.' || text[digits] == ')');
  return ends ? digits + 1 : 0;
}

}  // namespace

Indent indentOf(std::string_view line) {
  Indent indent;
  for (; indent.bytes < line.size(); ++indent.bytes) {
    if (line[indent.bytes] == '\t') {
      // A tab reaches to the next multiple of four: a blank and a tab are 2 bytes but 4 columns.
      indent.columns += 4 - indent.columns % 4;
    } else if (line[indent.bytes] == ' ') {
      ++indent.columns;
    } else {
      break;
    }
  }
  return indent;
}

std::string_view dropIndent(std::string_view line, std::size_t columns) {
  for (std::size_t dropped = 0; dropped < columns && (line.starts_with(' ') || line.starts_with('\t'));) {
    // A tab is dropped whole, even if it reaches past the columns asked for.
    dropped += line[0] == '\t' ? 4 - dropped % 4 : 1;
    line.remove_prefix(1);
  }
  return line;
}

std::optional<Fence> openingFence(std::string_view line) {
  const Indent indent = indentOf(line);
  line.remove_prefix(indent.bytes);
  const std::size_t length = runLength(line);
  // The length is checked first, so line[0] is not read from an empty line.
  if (length < 3 || (line[0] != '`' && line[0] != '~')) return {};
  // "```npm install```" is code in a sentence.
  if (line[0] == '`' && line.substr(length).contains('`')) return {};
  return Fence{line[0], length, indent.columns};
}

bool closesFence(std::string_view line, const Fence& fence) {
  line = text::trim(line, " \t");
  // The closing run may be longer than the opening one, but nothing may follow it: "````" closes
  // "```", "```js" does not.
  return line.size() >= fence.length && line[0] == fence.mark && runLength(line) == line.size();
}

std::optional<Heading> parseHeading(std::string_view line) {
  const std::size_t indent = std::min(line.find_first_not_of(' '), line.size());
  line.remove_prefix(indent);
  const std::size_t level = runLength(line);
  // A blank has to follow the marks: "#tag" is no heading, nor is "#" alone.
  if (indent > 3 || level == 0 || level > 6 || line[0] != '#' || !line.substr(level).starts_with(' '))
    return {};
  std::string_view title = text::trim(line.substr(level), " \t");
  const std::size_t last = title.find_last_not_of('#');
  if (last == title.npos) title = {};
  // "# Title #"
  if (!title.empty() && (title[last] == ' ' || title[last] == '\t')) title = trimEnd(title.substr(0, last));
  return Heading{static_cast<int>(level), title};
}

std::optional<ListItem> parseListItem(std::string_view line) {
  const Indent indent = indentOf(line);
  line.remove_prefix(indent.bytes);
  const std::size_t length = markerLength(line);
  // The size is compared before line[length] is read. "-5" and a lone "-" are no items.
  if (length == 0 || length == line.size() || (line[length] != ' ' && line[length] != '\t')) return {};
  const bool ordered = text::isDigit(line[0]);
  return ListItem{.number = ordered ? line.substr(0, length) : std::string_view(),
                  .textColumn = indent.columns + (ordered ? length : 1) + 1,
                  .text = line.substr(length + 1)};
}

std::optional<Quote> parseQuote(std::string_view line) {
  Quote quote{.indent = std::min(line.find_first_not_of(' '), line.size()), .depth = 0, .text = {}};
  line.remove_prefix(quote.indent);
  while (line == ">" || line.starts_with("> ")) {
    // "> > a" gives depth 2 and the text "a". A last ">" without a blank is one byte, hence the
    // minimum.
    line.remove_prefix(std::min<std::size_t>(line.size(), 2));
    ++quote.depth;
  }
  if (quote.depth == 0) return {};
  quote.text = line;
  return quote;
}

std::optional<NoteLine> parseNote(std::string_view line) {
  // Behind "[^" the "]:" is found at 2 or later, so the length of the label cannot wrap.
  const std::size_t close = line.starts_with("[^") ? line.find("]:") : line.npos;
  if (close == line.npos) return {};
  const NoteLine note{line.substr(2, close - 2), text::trim(line.substr(close + 2), " \t")};
  if (!isFootnoteLabel(note.label) || note.text.empty()) return {};
  return note;
}

bool isRule(std::string_view line) {
  line = text::trim(line, " \t");
  if (line.empty() || !std::string_view("*-_").contains(line[0])) return false;
  const auto marks = std::ranges::count(line, line[0]);
  const auto others = std::ranges::count_if(line, [](char c) { return c == ' ' || c == '\t'; });
  // "* * *" has 3 marks and 2 blanks, which make up its 5 bytes; any other character breaks the
  // sum.
  return marks >= 3 && marks + others == std::ssize(line);
}

bool hasPipe(std::string_view line) {
  for (std::size_t at = line.find('|'); at != line.npos; at = line.find('|', at + 1)) {
    // An odd number of backslashes escapes the pipe, and the search goes on behind it.
    if (!endsInBackslash(line.substr(0, at))) return true;
  }
  return false;
}

bool isPlainText(std::string_view line) {
  const std::string_view text = text::trim(line, " \t");
  // Fences are ruled out by their first three marks alone, so "```npm install```" is not plain
  // either, though openingFence refuses it.
  return !text.empty() && !parseQuote(line) && !parseHeading(line) && !parseListItem(line) &&
         !text.starts_with("```") && !text.starts_with("~~~") && !hasPipe(line) && !isRule(line);
}

bool isOnlyMarks(std::string_view line) {
  for (;;) {
    line = text::trim(line, " \t");
    if (line.empty()) return true;
    // Takes one marker off in each round: "> - 1." ends up empty and is only marks, "- a" stops at
    // the "a". Each round removes at least one byte, so the loop ends.
    std::size_t mark = std::string_view("-=*#>|`_+:~").contains(line[0]) ? 1 : markerLength(line);
    // The opening of a note counts as one mark with its label, but only once its "]:" is there.
    if (line.starts_with("[^")) mark = line.find("]:") == line.npos ? 0 : line.find("]:") + 2;
    if (mark == 0) return false;
    line.remove_prefix(mark);
  }
}

}  // namespace tarv::terminal
