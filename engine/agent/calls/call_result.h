// What the model reads of a finished call, and what the session keeps of it.
#pragma once

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"

namespace tarv {

namespace toolCalls {

// Takes what it needs out of the outcome.
ToolResult finish(const ToolCall& call, CallOutcome& outcome, std::size_t cap, TurnRecorder& recorder);

}  // namespace toolCalls
}  // namespace tarv
