#include "engine/config/value_words.h"

#include <algorithm>

namespace tarv::settings {
namespace {

char lowered(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

}  // namespace

std::string_view trimmed(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t first = text.find_first_not_of(blanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(blanks) - first + 1);
}

bool sameWord(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, lowered, lowered);
}

bool isOneOf(std::string_view text, std::span<const std::string_view> list) {
  return std::ranges::find(list, text) != list.end();
}

std::optional<bool> parseSwitchWord(std::string_view text) {
  if (text == "true" || text == "on") return true;
  if (text == "false" || text == "off") return false;
  return {};
}

Result<std::uint64_t> parseWholeNumber(std::string_view text, std::uint64_t most) {
  if (text.empty() || text.front() == '_' || text.back() == '_') return fail(Error::InvalidCharacter);
  std::uint64_t number = 0;
  bool tooLarge = false;
  for (const char c : text) {
    if (c == '_') continue;
    if (c < '0' || c > '9') return fail(Error::InvalidCharacter);
    tooLarge = tooLarge || __builtin_mul_overflow(number, 10, &number) ||
               __builtin_add_overflow(number, static_cast<std::uint64_t>(c - '0'), &number) || number > most;
  }
  if (tooLarge) return fail(Error::Overflow);
  return number;
}

}  // namespace tarv::settings
