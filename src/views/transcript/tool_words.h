// What a tool call is called, and its icon.
#pragma once

#include "src/state/task.h"

namespace tarv::views {

// It hands work to another agent.
bool is_agent_call(const app::ToolCallEntry& call);
// The request to another agent.
struct AgentRequest {
  std::string agent, model, message;
};
AgentRequest agent_request(const app::ToolCallEntry& call);
// "Editing" while it runs, then "Edited".
std::string tool_call_label(const app::ToolCallEntry& call);
std::string tool_call_icon(const app::ToolCallEntry& call);
bool is_running(const app::ToolCallEntry& call);
// What the task is doing right now.
std::string live_label(const app::TaskState& task);
// "main.cpp" of a path; commands and patterns stay whole.
std::string short_subject(std::string_view subject);

}  // namespace tarv::views
