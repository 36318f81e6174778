// Runs one admitted tool call.
#pragma once

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv::toolCalls {

// On any thread. Every failure is an outcome, which the model reads.
CallOutcome run(const TurnHost& host, const PlannedCall& call, const ToolPermit& permit);

// Of a call that the user's cancel kept from ending, or from beginning.
CallOutcome cancelled(const PlannedCall& call);

}  // namespace tarv::toolCalls
