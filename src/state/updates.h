// What the engine tells of a session while it works, applied to its task.
#pragma once

#include "src/state/task.h"

namespace tarv::app {

// `update` is the `update` of a session/update notification; one of an unknown kind changes nothing. Titles
// are the caller's business.
void apply_session_update(TaskState& task, const json::Value& update, double now);

// `toolCall` of a permission request, or a tool_call update.
ToolCallEntry read_tool_call(const json::Value& call);

// What a call works on, for people: a path, command, address or pattern.
std::string tool_call_subject(const ToolCallEntry& call);

}  // namespace tarv::app
