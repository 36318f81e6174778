// Variables with which tests bring about what otherwise takes minutes or a broken machine.
#pragma once

#include <charconv>
#include <cstdint>
#include <string_view>

#include "engine/base/env.h"
#include "engine/base/text.h"

namespace tarv::shell::testHooks {

inline bool isSet(std::string_view name) {
  std::string_view value = text::trim(env::get(name).value_or(""));
  return !value.empty() && value != "0" && !text::equalsIgnoreCase(value, "false");
}

// A time that tests make shorter.
inline std::int64_t milliseconds(std::string_view name, std::int64_t least, std::int64_t usual) {
  std::string_view text = env::get(name).value_or("");
  std::int64_t value = 0;
  auto read = std::from_chars(text.data(), text.data() + text.size(), value);
  bool valid = read.ec == std::errc() && read.ptr == text.data() + text.size();
  return valid && value >= least && value <= usual ? value : usual;
}

}  // namespace tarv::shell::testHooks
