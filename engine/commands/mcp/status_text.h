// The state of an MCP server in words and in JSON.
#pragma once

#include "engine/commands/mcp/context.h"
#include "engine/mcp/status.h"

namespace tarv::mcp_cli {

// Whether a login to the server is saved.
bool hasLogin(const Context& context, const McpServerConfig& server);

// "idle · 5 tools · starts on demand"
std::string describeStatus(const McpServerStatus& status, bool savedLogin);
std::string_view transportWord(McpTransport transport);
// "3 tools"
std::string toolCount(std::size_t count);

// The members of a status object that `list` and `show` share, without its braces.
void writeStatus(json::JsonWriter& out, const Context& context, const McpServerStatus& status,
                 bool savedLogin);

// "A, B", fit to be shown.
std::string variableNames(const std::vector<std::string>& names);

}  // namespace tarv::mcp_cli
