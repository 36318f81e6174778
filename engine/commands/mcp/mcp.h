// tarv mcp: the MCP servers that people have configured, and the logins to them.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runMcp(const CommandCall& call);

}  // namespace tarv
