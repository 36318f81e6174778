// Numbers that stand in texts.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>

namespace tarv::text {

// The number that the text is, from its first character to its last; nothing when it is anything else or does
// not fit.
template <class T>
std::optional<T> parseNumber(std::string_view text, int base = 10) {
  T number{};
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, number, base);
  if (error != std::errc() || stop != end) return std::nullopt;
  return number;
}

}  // namespace tarv::text
