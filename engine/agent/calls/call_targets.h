// Which files and folders a tool call is about, and the rules that its user keeps there.
#pragma once

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/context/session_rules.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv {

namespace toolCalls {

// Real paths; names that don't exist yet included. Empty: the call has no target, or none that can be told.
std::vector<CallTarget> targetsOf(const PlannedCall& call, std::string_view workspace);

// Why a call may not run on what its targets have become since it was prepared; empty: they are the same.
std::string_view targetProblem(const PlannedCall& call, std::string_view workspace);

// Puts calls off that work where rules hold which the model has not read. Gives it the rules.
std::vector<ContextNote> loadRules(std::vector<PlannedCall>& calls, const TurnHost& host);

}  // namespace toolCalls
}  // namespace tarv
