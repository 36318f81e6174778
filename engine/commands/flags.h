// The flags of a command line that shape an agent run or an interactive session.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/args.h"
#include "engine/base/provider_ref.h"
#include "engine/config/context_limits.h"
#include "engine/config/permission_types.h"
#include "engine/config/tool_placement.h"

namespace tarv {

// Taken by ask, pr, issue and, but for the provider order, by acp.
struct AgentRunFlags {
  std::optional<PermissionMode> permissionMode;
  std::optional<ProviderRef> provider;
  std::optional<std::string> model;
  std::optional<ReasoningEffort> effort;
  std::optional<bool> fast;
  std::optional<bool> ultrafast;
  std::optional<std::vector<std::string>> providerOrder;
  std::optional<bool> providerStrict;
};

// Takes the argument over when it is one of these flags, and tells so. The last of several wins. Errors:
// InvalidPermissionModeValue, InvalidProviderValue, MissingModelValue, InvalidEffortValue,
// InvalidProviderOrderValue.
Result<bool> applyAgentRunFlag(AgentRunFlags& flags, const cli::Arg& arg);

// The flags before the command word, or those of an interactive session.
struct GlobalFlags {
  AgentRunFlags run;
  std::vector<ContextLimitArgument> contextLimits;
  std::vector<ToolPlacementArgument> toolPlacements;
  std::vector<std::string> addDirs;  // as given
  bool noAdditionalDirs = false;
  std::optional<std::string> profile;
  std::optional<std::uint64_t> instances;
  std::optional<std::string> controlDir;
  std::optional<std::int32_t> controlKeyFd;
  // For a session that starts another one: each flag as one argument, without those of this session's own
  // control.
  std::vector<std::string> forwarded;
};

}  // namespace tarv
