// The first phase of a tool round: what the model wrote becomes calls that can be judged and run.
#pragma once

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv::toolCalls {

// Puts arguments right, unwraps toolbox calls and asks the host's checks. Runs nothing.
std::vector<PlannedCall> prepare(std::vector<ToolCall> calls, const TurnHost& host, std::string_view model,
                                 const CancelToken& cancel);

// What tools need to read their arguments, and no more.
ToolContext readingContext(const TurnHost& host, const ToolCall& call = {});

}  // namespace tarv::toolCalls
