/*
 * Implements the helpers on string views, comparing letters through toLower, which changes only
 * ASCII. Results of trim and next point into the caller's text, so they last only as long as it
 * does; lowered alone makes a copy.
 */
#include "engine/base/text/text.h"

#include <algorithm>

namespace tarv::text {

namespace {
bool sameLetter(char a, char b) {
  return toLower(a) == toLower(b);
}
}  // namespace

std::string_view trim(std::string_view text, std::string_view dropped) {
  auto first = text.find_first_not_of(dropped);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(dropped) - first + 1);
}

bool isBlank(std::string_view text) {
  return text.find_first_not_of(blanks) == text.npos;
}

bool isOneLine(std::string_view text) {
  return std::ranges::none_of(text, isControl);
}

bool isName(std::string_view text, std::size_t most, std::string_view signs) {
  return !text.empty() && text.size() <= most &&
         std::ranges::all_of(text, [&](char c) { return isLetterOrDigit(c) || signs.contains(c); });
}

bool isOneOf(std::string_view text, std::span<const std::string_view> list) {
  return std::ranges::find(list, text) != list.end();
}
bool isOneOf(std::string_view text, std::initializer_list<std::string_view> list) {
  return std::ranges::find(list, text) != list.end();
}

// `words` is a copy of the view, so next can eat it up without the caller noticing.
bool holdsWord(std::string_view words, std::string_view word) {
  while (!words.empty()) {
    if (next(words, ' ') == word) return true;
  }
  return false;
}

std::string lowered(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), toLower);
  return out;
}

bool equalsIgnoreCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, sameLetter);
}

bool startsWithIgnoreCase(std::string_view text, std::string_view prefix) {
  // substr stops at the end of a shorter text, which then differs in length and fails.
  return equalsIgnoreCase(text.substr(0, prefix.size()), prefix);
}

bool containsIgnoreCase(std::string_view text, std::string_view needle) {
  // Searching for an empty needle gives an empty range, which would read as not found.
  return needle.empty() || !std::ranges::search(text, needle, sameLetter).empty();
}

std::string_view next(std::string_view& rest, char separator) {
  std::string_view item = rest.substr(0, rest.find(separator));
  // Without a separator the item is all of `rest`, and size + 1 would go one too far. After "a,"
  // nothing is left, so no empty last item follows.
  rest.remove_prefix(std::min(rest.size(), item.size() + 1));
  return item;
}

}  // namespace tarv::text
