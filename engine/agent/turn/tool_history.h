// Tool calls in forms that today's tools don't take: those of sessions from before, and those that models
// like to write.
#pragma once

#include <span>
#include <vector>

#include "engine/conversation/message.h"
#include "engine/conversation/tool_def.h"

namespace tarv {

namespace turn {

// Past calls of tools that have changed since: as calls of the new ones, or told in a line of text.
void rewriteOldCalls(Conversation& messages, std::span<const ToolDef> tools);

}  // namespace turn

namespace turn {

// Fresh calls of the shell and subagent tools: wrappers are taken off, and an action that only one can be is
// filled in.
void normalizeCalls(std::vector<ToolCall>& calls, std::span<const ToolDef> tools);

}  // namespace turn
}  // namespace tarv
