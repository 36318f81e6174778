// The shell tool: a call's way from its arguments to the answer that the model reads.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/shell/shell_request.h"

namespace tarv::shell {

ParsedCall parseShellCall(ToolContext& context, std::string_view arguments);
std::optional<ActivityLabels> describeShellCall(const json::Value& arguments);

}  // namespace tarv::shell
