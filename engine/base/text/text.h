// Small helpers for texts that the standard library lacks. Letters mean ASCII letters.
#pragma once

#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

namespace tarv::text {

constexpr bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
constexpr bool isLower(char c) {
  return c >= 'a' && c <= 'z';
}
constexpr bool isUpper(char c) {
  return c >= 'A' && c <= 'Z';
}
constexpr bool isLetter(char c) {
  return isLower(c) || isUpper(c);
}
constexpr bool isLetterOrDigit(char c) {
  return isLetter(c) || isDigit(c);
}
constexpr bool isWordChar(char c) {  // a letter, a digit or '_'
  return isLetterOrDigit(c) || c == '_';
}
constexpr bool isNameChar(char c) {  // a letter, a digit, '_' or '-'
  return isWordChar(c) || c == '-';
}
constexpr bool isControl(char c) {
  return (c >= 0 && c < 0x20) || c == 0x7f;
}
constexpr char toLower(char c) {
  return isUpper(c) ? static_cast<char>(c + 32) : c;
}
constexpr char toUpper(char c) {
  return isLower(c) ? static_cast<char>(c - 32) : c;
}
// The value of a hexadecimal digit, or -1.
constexpr int hexValue(char c) {
  return isDigit(c) ? c - '0' : toLower(c) >= 'a' && toLower(c) <= 'f' ? toLower(c) - 'a' + 10 : -1;
}

constexpr bool isHexDigit(char c) {
  return hexValue(c) >= 0;
}

constexpr bool isSpace(char c) {  // also the vertical tab and the form feed
  return c == ' ' || (c >= '\t' && c <= '\r');
}

inline constexpr std::string_view blanks = " \t\n\r";
inline constexpr std::string_view wideBlanks = " \t\n\v\f\r";  // all that isSpace takes

// Whether the text is nothing but blanks.
bool isBlank(std::string_view text);
// Whether it holds no control characters.
bool isOneLine(std::string_view text);
// Whether it is 1 to `most` letters, digits and `signs`, as names and ids are.
bool isName(std::string_view text, std::size_t most, std::string_view signs = "_-");

bool isOneOf(std::string_view text, std::span<const std::string_view> list);
bool isOneOf(std::string_view text, std::initializer_list<std::string_view> list);
// Whether `words`, with a space between them, holds exactly this one.
bool holdsWord(std::string_view words, std::string_view word);

// Without the blanks (space, tab, line feed, carriage return) at both ends.
std::string_view trim(std::string_view text, std::string_view dropped = blanks);

std::string lowered(std::string_view text);
bool equalsIgnoreCase(std::string_view a, std::string_view b);
bool startsWithIgnoreCase(std::string_view text, std::string_view prefix);
bool containsIgnoreCase(std::string_view text, std::string_view needle);

// Takes the text up to the separator off `rest`, and the separator: while (!rest.empty()) next(rest, ',') ...
std::string_view next(std::string_view& rest, char separator);

}  // namespace tarv::text
