// Error answers of MCP servers, made short enough to act on.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tarv::mcp_tools {

// "arguments rejected: count is a string, the schema wants an integer": what a server's refusal of the
// arguments comes to, from its text "MCP protocol error -32602: …". Nothing for any other text.
std::optional<std::string> describeCallError(std::string_view text);

// The text without its "; data=…", also where a cut has gone through the data.
std::string_view withoutData(std::string_view text);

}  // namespace tarv::mcp_tools
