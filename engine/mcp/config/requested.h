// The MCP servers that a client of the protocol server brings into its session.
#pragma once

#include "engine/mcp/config/file.h"

namespace tarv::mcp_config {

// Reads an "mcpServers" array. What tarv can't take is left out, with a note: no such server is a reason to
// open no session.
McpConfig readRequested(const json::Array& servers);

}  // namespace tarv::mcp_config
