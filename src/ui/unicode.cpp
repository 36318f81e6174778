/*
 * Handles UTF-8 text by its bytes: trims blanks, tells whether an offset splits a character, and
 * converts between byte offsets and UTF-16 units. The conversions rest on units_of(), which books
 * a character's units on its first byte and none on the rest. Text may therefore be cut anywhere
 * and the parts added up, which both the fast count and the search for an offset make use of.
 */
#include "src/ui/unicode.h"

namespace tarv::ui {

std::string_view trim_white_space(std::string_view text) {
  static constexpr std::string_view blanks[] = {" ",
                                                "\t",
                                                "\n",
                                                "\v",
                                                "\f",
                                                "\r",
                                                "\xC2\x85",
                                                "\xC2\xA0",
                                                "\xE1\x9A\x80",
                                                "\xE2\x80\x80",
                                                "\xE2\x80\x81",
                                                "\xE2\x80\x82",
                                                "\xE2\x80\x83",
                                                "\xE2\x80\x84",
                                                "\xE2\x80\x85",
                                                "\xE2\x80\x86",
                                                "\xE2\x80\x87",
                                                "\xE2\x80\x88",
                                                "\xE2\x80\x89",
                                                "\xE2\x80\x8A",
                                                "\xE2\x80\xA8",
                                                "\xE2\x80\xA9",
                                                "\xE2\x80\xAF",
                                                "\xE2\x81\x9F",
                                                "\xE3\x80\x80"};
  // Goes round until a pass removes nothing, since blanks can follow each other in any order. For
  // "\t x" the first pass takes the tab, the second the space, and the third ends the loop. Each
  // blank is a whole character, so in valid UTF-8 no part of another character matches.
  for (bool found = true; found;) {
    found = false;
    for (const std::string_view blank : blanks) {
      if (text.starts_with(blank)) text.remove_prefix(blank.size()), found = true;
      if (text.ends_with(blank)) text.remove_suffix(blank.size()), found = true;
    }
  }
  return text;
}

// Bytes after a character's first have 10 as their top bits. The text's end, or an offset beyond
// it, is inside nothing.
bool is_inside_character(std::string_view text, std::size_t offset) {
  return offset < text.size() && (static_cast<unsigned char>(text[offset]) & 0xC0) == 0x80;
}

namespace {
std::uint8_t units_of(char lead) {
  const auto c = static_cast<unsigned char>(lead);
  // 1 for a first byte, 0 for a following one, and 2 from 0xF0 on, where four-byte characters
  // start that need a surrogate pair in UTF-16.
  return static_cast<std::uint8_t>(((c & 0xC0) != 0x80) + (c >= 0xF0));
}
}  // namespace

std::size_t utf16_length(std::string_view text) {
  std::size_t units = 0;
  // In short stretches and without a branch, so that the processor counts many bytes at once.
  while (!text.empty()) {
    // A byte adds at most 2, so 120 of them reach 240 and fit the eight-bit sum; more than 127
    // could overflow it.
    const std::string_view part = text.substr(0, 120);
    std::uint8_t sum = 0;
    for (const char c : part) sum = static_cast<std::uint8_t>(sum + units_of(c));
    units += sum;
    text.remove_prefix(part.size());
  }
  return units;
}

std::size_t offset_to_utf16(std::string_view text, std::size_t offset) {
  // A character that the offset splits counts in full, as its first byte lies before the offset.
  // An offset past the end counts the whole text.
  return utf16_length(text.substr(0, offset));
}

std::size_t offset_from_utf16(std::string_view text, std::size_t units) {
  constexpr std::size_t block = 1024;
  std::size_t seen = 0, start = 0;
  for (; start + block < text.size(); start += block) {
    const std::size_t more = utf16_length(text.substr(start, block));
    // The block in which the count is reached is left to the byte-wise loop, which finds the exact
    // place.
    if (seen + more >= units) break;
    seen += more;
  }
  for (std::size_t i = start; i < text.size(); i++) {
    const std::size_t more = units_of(text[i]);
    // Stops at first bytes only, so the result never splits a character. Unit 2 of "a", a
    // four-byte character and "b" lies within the pair: the count goes from 1 to 3, and offset 5,
    // that of "b", is returned.
    if (more > 0 && seen >= units) return i;
    seen += more;
  }
  return text.size();
}

}  // namespace tarv::ui
