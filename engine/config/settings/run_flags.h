// The flags with which a command line chooses the model and the rights of an agent run.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/base/provider_ref.h"
#include "engine/base/system/args.h"
#include "engine/config/values/permission_types.h"

namespace tarv {

// Taken by ask, pr, issue and, but for the provider order, by acp.
struct AgentRunFlags {
  std::optional<PermissionMode> permissionMode;
  std::optional<ProviderRef> provider;
  std::optional<std::string> model;
  std::optional<ReasoningEffort> effort;
  std::optional<bool> fastMode;
  std::optional<bool> ultrafastMode;
  std::optional<std::vector<std::string>> providerOrder;
  std::optional<bool> providerStrict;
  std::optional<std::string> profile;  // its name; stands below the other flags
};

// Takes the argument over when it is one of these flags, and tells so. The last of several wins. Errors:
// InvalidPermissionModeValue, InvalidProviderValue, MissingModelValue, InvalidEffortValue,
// InvalidProviderOrderValue, MissingProfileValue, InvalidProfileName.
Result<bool> applyAgentRunFlag(AgentRunFlags& flags, const args::Arg& arg);

// What the flag takes, for those whose values are a matter of form; empty for other errors.
std::string_view runFlagAdvice(Error error);

}  // namespace tarv
