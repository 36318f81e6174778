// How a turn stands in the session's log: a flat list of items, written as the turn goes on.
#pragma once

#include "engine/conversation/frame.h"
#include "engine/conversation/recovery.h"
#include "engine/sessions/log_record.h"

namespace tarv::sessions::items {

using Records = std::vector<LogRecord>;

// Each appends the records of one piece of a turn, in the order in which a reader needs them: the user's
// input, what the turn began with, then steps and what came between them, then an end. Turn numbers are left
// to the journal.
void addInput(Records& to, const UserInput& input);
void addBeginning(Records& to, const TurnRecord& turn);  // effort, runtime context, toolbox
void addStep(Records& to, const ModelStep& step);        // finished: each of its calls has a result
void addResult(Records& to, const ToolResult& result);   // of one of a step's calls
void addSteering(Records& to, const SteeringEntry& entry);
void addNote(Records& to, const ContextNote& note);
void addModelCall(Records& to, const ModelCallRecord& call);
void addEnd(Records& to, const AnsweredTurn& turn);
// `callTold`: the log has the call that was open already.
void addEnd(Records& to, const InterruptedTurn& turn, bool callTold = false);

// A call that is about to run, so that a crash leaves a trace of it, and the answer as far as it had come.
void addRunning(Records& to, const ToolCall& call);
void addRunningText(Records& to, std::string_view text);

// The state of a model call's retries: a restart goes on with them.
void addRetries(Records& to, const StatusRecord& status);

}  // namespace tarv::sessions::items
