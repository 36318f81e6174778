// Takes the text of a block apart: emphasis, code, links, footnotes, escapes.
#pragma once

#include <string_view>
#include <vector>

#include "engine/terminal/markdown/emphasis.h"
#include "engine/terminal/markdown/links.h"

namespace tarv::terminal {

struct InlineToken {
  enum class Kind : std::uint8_t { text, character, code, link, footnote, delimiters };
  Kind kind = Kind::text;
  std::size_t begin = 0;       // in the source
  std::string_view text = {};  // a piece of the source; of a footnote its label
  char32_t character = 0;      // what "&amp;" stands for
  Link link = {};
  std::size_t run = 0;  // of delimiters: which of the runs
};

struct InlineText {
  std::vector<InlineToken> tokens;
  std::vector<DelimiterRun> runs;
  // From here on, more text may change what the tokens are.
  std::size_t undecided = std::string_view::npos;
};

InlineText scanInline(std::string_view text);

// A mark behind a backslash is a mark and nothing else.
bool isMark(char c);
// Whether an odd number of backslashes ends the text.
bool endsInBackslash(std::string_view text);
bool isFootnoteLabel(std::string_view label);

}  // namespace tarv::terminal
