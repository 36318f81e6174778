// How the user is told of tool calls.
#pragma once

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv::toolReports {

// "Reading src/main.cpp". A saved result is named by the call that gave it, which the conversation may hold.
std::string titleOf(const TurnHost& host, const ToolCall& call, const Conversation* conversation);

// `shown`: the result's text as it was made ready for the model, or the user's own form of it.
ToolEvent ended(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown);

// "Cancelled", or of a call that only waited "Stopped waiting for".
std::string_view stoppedLabel(const ToolCall& call);

}  // namespace tarv::toolReports
