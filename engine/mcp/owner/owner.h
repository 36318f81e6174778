// The process that runs shared MCP servers once for all of the user's tarvs. It ends soon after the last of
// them.
#pragma once

#include <string_view>

namespace tarv::mcp_owner {

// The words by which tarv starts itself for this; the home folder follows them. Sessions use the first.
inline constexpr std::string_view startWord = "--tarv-internal-start-mcp-owner";
inline constexpr std::string_view runWord = "--tarv-internal-mcp-owner";

// Each a whole process: its exit status. Whoever ends a session ends its children, too: so a process between
// them starts the owner, waits until it listens, and goes. 1: there can't be an owner here.
int start(std::string_view homeFolder);
// 0 also when there is an owner already.
int run(std::string_view homeFolder);

}  // namespace tarv::mcp_owner
