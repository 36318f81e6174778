// A prompt's way from its content to its answer, on its own thread.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

PromptOutcome runPrompt(PromptContext& context, const json::Value& params);

// Answers the request, and those that came while it ran: taken in, or left over.
void answerPrompt(AcpServer& server, const RpcId& request, const PromptOutcome& outcome,
                  const std::vector<QueuedSteering>& dropped);

// The answer of a prompt that steered another one: "absorbed" or "dropped".
std::string steeringResult(StopReason stop, std::string_view fate);

}  // namespace tarv::acp
