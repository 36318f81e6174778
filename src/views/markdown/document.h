// Markdown, read into blocks.
#pragma once

#include "native/std.h"

namespace tarv::markdown {

struct Span {
  std::string text;
  bool bold = false, italic = false, code = false, strike = false;
  bool muted = false;  // a footnote's number
  std::optional<std::string> link;
  bool looks_like(const Span& o) const {
    return bold == o.bold && italic == o.italic && code == o.code && strike == o.strike && muted == o.muted &&
           link == o.link;
  }
};

struct Block {
  enum class Kind : std::uint8_t {
    paragraph,
    heading,
    code,
    math,
    image,
    rule,
    quote,
    callout,
    footnote,
    list,
    item,
    table,
    row,
    cell
  };
  Kind kind = Kind::paragraph;
  std::vector<Span> spans;  // of paragraphs, headings and cells
  // The code or formula; an image's address; what a callout is ("note"); an item's marker, a note's number.
  std::string text;
  std::string language;  // of code
  int level = 0;         // of headings; 1 for a table's head row
  std::vector<Block> children;
};

// Whether a paragraph's lines run together, as in what agents write.
enum class LineBreaks : std::uint8_t { joined, kept };
// Any text is Markdown. HTML is plain text, but for <br>.
std::vector<Block> parse(std::string_view text, LineBreaks breaks = LineBreaks::joined);

// What of a text that still arrives can be shown so that nothing already shown changes its look: open
// emphasis is closed, and a marker whose meaning the next letters decide waits for them.
std::string settle(std::string_view text);

}  // namespace tarv::markdown
