// UTF-8: reading, checking, repairing and cutting text without splitting a character.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv::utf8 {

struct Decoded {
  std::size_t length;  // bytes taken; 0 only at the end of the text
  char32_t point;
};

// The character at a position. A byte that begins no valid sequence is one byte long and reads as U+FFFD.
Decoded decodeAt(std::string_view text, std::size_t position);

void append(std::string& out, char32_t point);

// Whether the byte goes on with a character that began before it.
constexpr bool isContinuation(char byte) {
  return (static_cast<unsigned char>(byte) & 0xc0) == 0x80;
}

// The largest length not above `maximum` at which the text can be cut between two characters.
std::size_t prefixLenAtBoundary(std::string_view text, std::size_t maximum);
// The text up to there.
inline std::string_view prefix(std::string_view text, std::size_t maximum) {
  return text.substr(0, prefixLenAtBoundary(text, maximum));
}

// The length without a last character whose other bytes are still to come.
std::size_t wholeLength(std::string_view text);

// The text with U+FFFD in place of every byte that begins no valid sequence, and of NUL bytes.
std::string repaired(std::string_view text);

// Whether all of the text is valid; NUL bytes are.
bool isValid(std::string_view text);

}  // namespace tarv::utf8

namespace tarv::text {

// Valid UTF-8 without a NUL byte.
bool isValidUtf8(std::string_view text);
// The same, 65,536 bytes at most.
bool isValidUtf8NoNul(std::string_view text);
// Valid UTF-8 of 1 to `limit` bytes; NUL bytes are allowed.
bool isValidUtf8Bounded(std::string_view text, std::size_t limit);

// The text with every byte that begins no valid sequence replaced by its escape, as in "\xff".
std::string toValidUtf8(std::string_view text);
void writeByteEscape(std::string& out, char byte);
// The text with U+FFFD in place of each such byte, and of each NUL.
std::string withReplacedBytes(std::string_view text);

}  // namespace tarv::text
