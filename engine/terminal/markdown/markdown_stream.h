// Turns Markdown that arrives in pieces into text for the terminal, line by line. Lines aren't wrapped: the
// terminal does that, and does it anew when its size changes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/terminal/markdown/inline_text.h"
#include "engine/terminal/markdown/lines.h"

namespace tarv::terminal {

class MarkdownStream {
 public:
  // The theme is lent.
  MarkdownStream(const TerminalTheme& theme, bool hyperlinks) : writer_(theme, hyperlinks) {}

  // Writes the lines and blocks that are complete now.
  void feed(std::string& out, std::string_view text);
  // Writes the rest to the end of its line, and the notes. The next answer may follow.
  void finish(std::string& out);

  // What can be shown already of what feed() has not written.
  std::string preview() const;
  // Whether the last piece can have changed the preview.
  bool previewChanges() const { return previewChanges_; }

 private:
  enum class Block : std::uint8_t { none, fence, indentedCode, table, note };
  // A list item that is open: what is indented to its text belongs to it.
  struct OpenItem {
    std::size_t textColumn;
    std::size_t shift;  // how much farther right its text stands here
  };
  struct OpenQuote {
    std::size_t indent, depth;
  };

  void takeLine(std::string& out, std::string_view line);
  bool goesOn(std::string& out, std::string_view line);
  void beginBlock(std::string& out, std::string_view line);
  void endBlock(std::string& out);

  void writeLine(std::string& out, std::string_view line);
  void writeHeading(std::string& out, const Heading& heading);
  void writeItem(std::string& out, const ListItem& item, std::size_t padding);
  void writeQuoted(std::string& out, std::string_view text);
  void writeCode(std::string& out, std::string_view line);
  void writeNotes(std::string& out);
  void countLineFeeds(std::string_view written);

  std::string_view shownOf(std::string_view line) const;
  std::size_t itemColumn() const { return items_.empty() ? 0 : items_.back().textColumn; }
  std::size_t itemShift() const { return items_.empty() ? 0 : items_.back().shift; }

  InlineWriter writer_;
  std::string unfinished_;  // the last line, so far
  bool previewChanges_ = false;

  Block block_ = Block::none;
  Fence fence_;
  std::size_t codeColumn_ = 0;      // where the lines of indented code begin
  std::size_t blankLines_ = 0;      // of indented code, if it goes on after them
  std::vector<std::string> table_;  // only a header: the next line tells whether it is one
  std::size_t tableSize_ = 0;
  std::vector<OpenItem> items_;
  std::optional<OpenQuote> quote_;  // its next line may lack the ">"
  bool afterBlank_ = true;
  std::size_t lineFeeds_ = 2;  // at the end of all that was written, 2 at most
};

}  // namespace tarv::terminal
