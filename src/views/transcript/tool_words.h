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
// Whether it still runs, or the agent that it has sent work to; that may be so in the running turn only.
bool is_working(const app::ToolCallEntry& call, bool in_running_turn);
// "Editing" while it works, then "Edited".
std::string tool_call_label(const app::ToolCallEntry& call, bool working);
std::string tool_call_icon(const app::ToolCallEntry& call);
bool is_running(const app::ToolCallEntry& call);
// What the task is doing right now.
std::string live_label(const app::TaskState& task);
// "main.cpp" of a path; commands and patterns stay whole.
std::string short_subject(std::string_view subject);

}  // namespace tarv::views
