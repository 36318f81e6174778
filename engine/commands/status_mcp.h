// The MCP servers of the workspace, as `tarv status` lists them. None is started for it.
#pragma once

#include <string>

#include "engine/mcp/config/file.h"

namespace tarv::status {

// Whole lines.
std::string mcpText(const McpConfig& config);
// One object.
std::string mcpJson(const McpConfig& config);

}  // namespace tarv::status
