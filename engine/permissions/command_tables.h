// The programs that checkCommand() knows, and the arguments with which each is harmless.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "engine/permissions/command_check.h"
#include "engine/permissions/safe_git.h"

namespace tarv::permissions {

using Words = std::span<const std::string>;  // the program first

// What stands against running the program as one stage of a pipeline; nothing: it only reads.
std::optional<RiskReason> stageRisk(Words words);

enum class SafeCommand : std::uint8_t { no, yes, gitRead, gitFetch };
// Whether auto mode runs it unasked. The git ones as safe_git.h says.
SafeCommand knownSafeCommand(Words words);

}  // namespace tarv::permissions
