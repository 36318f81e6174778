// Small questions about a word of a command.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

#include "engine/base/text.h"

namespace tarv::shell {

inline bool isOneOf(std::string_view word, std::initializer_list<std::string_view> names) {
  return std::ranges::find(names, word) != names.end();
}

// The variable that NAME=value or NAME+=value sets; empty for other words.
inline std::string_view assignedName(std::string_view word) {
  std::string_view name = word.substr(0, std::min(word.find('='), word.size()));
  if (name.size() == word.size()) return {};
  if (name.ends_with('+')) name.remove_suffix(1);
  const bool valid = !name.empty() && !text::isDigit(name[0]) && std::ranges::all_of(name, text::isWordChar);
  return valid ? name : std::string_view();
}

}  // namespace tarv::shell
