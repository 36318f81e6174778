// What an agent is told of its subagents as its turn begins.
#pragma once

#include <optional>

#include "engine/agent/subagents/registry.h"

namespace tarv::subagents {

// "working", "waiting for an approval".
std::string_view doingText(SubagentState::Doing doing);

// Nothing while there are none.
std::optional<std::string> teamNote(const std::vector<SubagentState>& team);

}  // namespace tarv::subagents
