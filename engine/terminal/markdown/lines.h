// What one line of Markdown is, looked at alone.
#pragma once

#include <optional>
#include <string_view>

namespace tarv::terminal {

struct Indent {
  std::size_t columns = 0;  // a tab goes to the next fourth one
  std::size_t bytes = 0;
};
Indent indentOf(std::string_view line);
// The line without that much of its indentation.
std::string_view dropIndent(std::string_view line, std::size_t columns);

struct Fence {
  char mark = '`';
  std::size_t length = 0;
  std::size_t indent = 0;  // its code is indented as much
};
std::optional<Fence> openingFence(std::string_view line);
bool closesFence(std::string_view line, const Fence& fence);

struct Heading {
  int level;  // 1 to 6
  std::string_view text;
};
std::optional<Heading> parseHeading(std::string_view line);

// "- item", "12. item".
struct ListItem {
  std::string_view number;  // "12."; empty of a bullet
  std::size_t textColumn;   // what belongs to the item is indented as far
  std::string_view text;
};
std::optional<ListItem> parseListItem(std::string_view line);

// "> > text"
struct Quote {
  std::size_t indent, depth;
  std::string_view text;
};
std::optional<Quote> parseQuote(std::string_view line);

// "[^label]: text"
struct NoteLine {
  std::string_view label, text;
};
std::optional<NoteLine> parseNote(std::string_view line);

bool isRule(std::string_view line);
// Whether it may be the row of a table.
bool hasPipe(std::string_view line);
// Whether it begins no block, so that it may go on with the one above.
bool isPlainText(std::string_view line);
// Whether there is nothing yet but the marks that begin a block.
bool isOnlyMarks(std::string_view line);

}  // namespace tarv::terminal
