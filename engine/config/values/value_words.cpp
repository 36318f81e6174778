/*
 * Checks names and reads switch words and whole numbers without touching any shared state.
 */
#include "engine/config/values/value_words.h"

#include "engine/base/text/text.h"

namespace tarv::values {

bool isShortName(std::string_view text, std::size_t most) {
  return text::isName(text, most, "_-.") && text != "." && text != "..";
}

// Text that lowering would change holds a capital, so "Review" is refused.
bool isProfileName(std::string_view text) {
  return text::isName(text, 64) && text::lowered(text) == text;
}

std::optional<bool> parseSwitchWord(std::string_view text) {
  if (text == "true" || text == "on") return true;
  if (text == "false" || text == "off") return false;
  return {};
}

Result<std::uint64_t> parseWholeNumber(std::string_view text, std::uint64_t most) {
  if (text.empty() || text.front() == '_' || text.back() == '_') return fail(Error::InvalidCharacter);
  std::uint64_t number = 0;
  // Remembered and not returned at once, so that a bad character further on is still reported as
  // InvalidCharacter.
  bool tooLarge = false;
  for (const char c : text) {
    if (c == '_') continue;
    if (!text::isDigit(c)) return fail(Error::InvalidCharacter);
    // Once set, the flag skips the arithmetic. With `most` 255, "256" runs through 2, 25 and 256,
    // and the last sets it.
    tooLarge = tooLarge || __builtin_mul_overflow(number, 10, &number) ||
               __builtin_add_overflow(number, static_cast<std::uint64_t>(c - '0'), &number) || number > most;
  }
  if (tooLarge) return fail(Error::Overflow);
  return number;
}

}  // namespace tarv::values
