// The results of tool calls within the turns of turn_records.h.
#pragma once

#include "engine/conversation/turn.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {

Result<ToolResult> readStepResult(const RawFields& fields);

// The member that names a command's saved output.
Result<std::optional<OutputHandle>> readOutputHandle(const RawFields& fields, std::string_view key);

// Gives a call whose arguments are no object empty ones: every provider refuses the others.
void repairArguments(ModelStep& step);

}  // namespace tarv::sessions
