// The user's hooks around a tool call.
#pragma once

#include <span>

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv::toolCalls {

// Before anything else is asked about the call: hooks may change it, answer it or end the turn.
void askHooks(PlannedCall& call, const TurnHost& host, const CancelToken& cancel);

// After it has run: they may put something in the place of its result. `limit` is what the model may read.
void tellHooks(const PlannedCall& call, CallOutcome& outcome, const TurnHost& host, std::size_t limit,
               const CancelToken& cancel);

// After all calls of a reply.
HookWord tellHooksOfAll(std::span<const PlannedCall> calls, const TurnHost& host, const CancelToken& cancel);

// Whether a hook lets the model try a call once more that the safety review has refused.
bool hooksAllowRetry(const ToolCall& call, std::string_view reason, const TurnHost& host,
                     const CancelToken& cancel);

}  // namespace tarv::toolCalls
