// Puts almost right tool arguments right: a field under another name, a number as text, the object in a
// wrapper.
#pragma once

#include <string_view>

#include "engine/conversation/tool.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_def.h"

namespace tarv::toolInput {

// Arguments that the tool takes as they are stay so, byte for byte; so do those that no repair makes
// acceptable: the tool will say what is wrong with them. `model` stands in traces.
void repair(ToolCall& call, const ToolDef& tool, ToolContext& context, std::string_view model);

}  // namespace tarv::toolInput
