/*
 * Trims, splits and compares text without regard to case; trim() and next() return views into the
 * caller's text, which must outlive them.
 */
#include "engine/base/text.h"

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

std::string lowered(std::string_view text) {
  std::string out(text);
  std::ranges::transform(out, out.begin(), toLower);
  return out;
}

bool equalsIgnoreCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, sameLetter);
}

bool startsWithIgnoreCase(std::string_view text, std::string_view prefix) {
  return equalsIgnoreCase(text.substr(0, prefix.size()), prefix);
}

bool containsIgnoreCase(std::string_view text, std::string_view needle) {
  // search() returns an empty range for an empty needle too, so that case is settled first.
  return needle.empty() || !std::ranges::search(text, needle, sameLetter).empty();
}

std::string_view next(std::string_view& rest, char separator) {
  std::string_view item = rest.substr(0, rest.find(separator));
  // Without a separator the item is all of `rest`, and min() keeps the cut within it. "a,b" gives
  // "a", then "b".
  rest.remove_prefix(std::min(rest.size(), item.size() + 1));
  return item;
}

}  // namespace tarv::text
