// Which calls of a reply may run beside each other.
#pragma once

#include <span>

#include "engine/agent/calls/planned_call.h"

namespace tarv {

enum class CallGroupKind : std::uint8_t { none, readOnly, subagent, host };

struct CallGroup {
  std::size_t count = 0;
  CallGroupKind kind = CallGroupKind::none;
};

namespace toolCalls {

// Whether no call of the tool changes anything.
bool onlyReads(const ToolDef& tool);

// The calls from the first one on that don't get in each other's way.
CallGroup planParallelGroup(std::span<const PlannedCall> calls);

std::string_view groupName(CallGroupKind kind);

}  // namespace toolCalls
}  // namespace tarv
