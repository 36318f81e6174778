// Runs the agent for a prompt.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

std::expected<PromptOutcome, RpcError> runTurns(PromptContext& context, ParsedPrompt prompt);

// "/compact"
PromptOutcome runCompact(PromptContext& context);

}  // namespace tarv::acp
