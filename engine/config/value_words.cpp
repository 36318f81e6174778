/*
 * Strict checks and parsers for short values: they take the text as given, without trimming or
 * folding case, and refuse what doesn't fit.
 */
#include "engine/config/value_words.h"

#include "engine/base/text.h"

#include <algorithm>

#include "engine/base/text.h"

namespace tarv::settings {

bool isOneOf(std::string_view text, std::span<const std::string_view> list) {
  return std::ranges::find(list, text) != list.end();
}

bool isShortName(std::string_view text, std::size_t most) {
  const auto allowed = [](char c) { return text::isWordChar(c) || c == '-' || c == '.'; };
  return !text.empty() && text.size() <= most && text != "." && text != ".." &&
         std::ranges::all_of(text, allowed);
}

std::optional<bool> parseSwitchWord(std::string_view text) {
  if (text == "true" || text == "on") return true;
  if (text == "false" || text == "off") return false;
  return {};
}

Result<std::uint64_t> parseWholeNumber(std::string_view text, std::uint64_t most) {
  // Only the ends need a check: the loop skips '_' in between, so "1__000" is 1000 too.
  if (text.empty() || text.front() == '_' || text.back() == '_') return fail(Error::InvalidCharacter);
  std::uint64_t number = 0;
  bool tooLarge = false;
  for (const char c : text) {
    if (c == '_') continue;
    if (!text::isDigit(c)) return fail(Error::InvalidCharacter);
    // Being too large is only noted here, so that a bad character further on still wins:
    // "99999999999999999999x" gives InvalidCharacter, not Overflow.
    tooLarge = tooLarge || __builtin_mul_overflow(number, 10, &number) ||
               __builtin_add_overflow(number, static_cast<std::uint64_t>(c - '0'), &number) || number > most;
  }
  if (tooLarge) return fail(Error::Overflow);
  return number;
}

}  // namespace tarv::settings
