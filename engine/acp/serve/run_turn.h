// Runs the agent for a prompt.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

std::expected<PromptOutcome, RpcError> runTurns(PromptContext& context, ParsedPrompt prompt);

}  // namespace tarv::acp
