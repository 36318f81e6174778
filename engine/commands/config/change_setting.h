// Changes one of the user's settings for good: `tarv config set` and `unset`, and `tarv theme set`.
#pragma once

#include <optional>
#include <string_view>

#include "engine/commands/command.h"

namespace tarv::commands {

struct SettingRequest {
  std::string_view key;
  std::optional<std::string_view> value;  // as typed; nothing: the key is removed
};

// Says what changed, or why nothing did; answers the exit status.
Result<int> changeSetting(const CommandCall& call, const SettingRequest& request);

}  // namespace tarv::commands
