// The flags of a command line that shape an agent run or an interactive session.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/config/settings/run_flags.h"
#include "engine/config/values/context_limits.h"
#include "engine/config/values/tool_placement.h"

namespace tarv {

// The flags before the command word, or those of an interactive session.
struct GlobalFlags {
  AgentRunFlags run;
  std::vector<ContextLimitArgument> contextLimits;
  std::vector<ToolPlacementArgument> toolPlacements;
  std::vector<std::string> addDirs;  // as given
  bool noAdditionalDirs = false;
  std::optional<std::uint64_t> instances;
  std::optional<std::string> controlDir;
  std::optional<std::int32_t> controlKeyFd;
  // For a session that starts another one: each flag as one argument, without those of this session's own
  // control.
  std::vector<std::string> forwarded;
};

}  // namespace tarv
