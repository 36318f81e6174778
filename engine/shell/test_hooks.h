// Variables with which tests bring about what otherwise takes minutes or a broken machine.
#pragma once

#include <cstdint>
#include <string_view>

#include "engine/base/system/env.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv::shell::testHooks {

inline bool isSet(std::string_view name) {
  std::string_view value = text::trim(env::get(name).value_or(""));
  return !value.empty() && value != "0" && !text::equalsIgnoreCase(value, "false");
}

// A time that tests make shorter.
inline std::int64_t milliseconds(std::string_view name, std::int64_t least, std::int64_t usual) {
  const auto value = text::parseNumber<std::int64_t>(env::get(name).value_or(""));
  return value && *value >= least && *value <= usual ? *value : usual;
}

}  // namespace tarv::shell::testHooks
