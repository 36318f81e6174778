// How many terminal columns text takes, and where it may be cut.
#pragma once

#include <string_view>

namespace tarv::text {

// What is shown as one character: a letter, an emoji sequence, a flag.
struct DisplayUnit {
  std::size_t length;  // in bytes; 0 only at the end of the text
  int columns;         // 0, 1 or 2
};
DisplayUnit nextGraphemeWidth(std::string_view text, std::size_t position);

int codepointWidth(char32_t point);
bool isZeroWidthCodepoint(char32_t point);
// Whether it is a punctuation mark or a symbol, in any script.
bool isPunctuation(char32_t point);

// Colours and links in the text take no columns.
std::size_t displayWidth(std::string_view text);

// The position after the escape sequence that starts here; the position itself when none does.
std::size_t skipEscapeSequence(std::string_view text, std::size_t position);

// The longest beginning of whole units that fits.
std::string_view prefixOfWidth(std::string_view text, std::size_t columns);

// The first piece that a line break must not split: a run of ASCII, or one character with its punctuation.
std::string_view firstBreakUnit(std::string_view text);

}  // namespace tarv::text
