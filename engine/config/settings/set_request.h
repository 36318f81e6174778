// One KEY=VALUE as the command line sets it: `tarv ask --config` for one run, `tarv config set` for good.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv {

// Why a key can't be set, or not to this value.
struct SetRefusal {
  bool badValue = false;
  std::string advice;  // the values that it takes, or what to do instead
};

namespace settings {

// The value as settings.json holds it. The key must pass checkKeyPath.
std::expected<json::Value, SetRefusal> parseSetValue(std::string_view key, std::string_view text);
// Whether the command line removes this key, which must pass checkKeyPath; what to do instead otherwise.
std::optional<SetRefusal> refuseUnset(std::string_view key);

// "invalid value for fast_mode: yes (use true or false)"; `source` is the flag or command that sets it.
std::string describeRefusal(const SetRefusal& refusal, std::string_view key, std::string_view text,
                            std::string_view source);

}  // namespace settings
}  // namespace tarv
