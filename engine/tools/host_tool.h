// Tools that the host of a session carries out itself, such as the desktop's.
#pragma once

#include "engine/conversation/tool_def.h"

namespace tarv::tools {

// For the rows of such tools. The host gets the arguments as the model wrote them.
ParsedCall parseHostTool(ToolContext& context, std::string_view arguments);

}  // namespace tarv::tools
