// What one-shot runs and the protocol server tell in the same words.
#pragma once

#include <optional>
#include <string>

#include "engine/auth/credentials.h"

namespace tarv::run {

// What the user is told when a provider refuses a request: why, and how to sign in again.
std::string refusalText(int status, std::string_view said, std::optional<CredentialKind> credential,
                        const ConfiguredProvider* connection);

// Why a run ended, or left its turn alone.
enum class RunEnd : std::uint8_t { askFinished, turnCancelled, graceExpired };
void traceFinish(RunEnd reason, std::string_view sessionId);

}  // namespace tarv::run
