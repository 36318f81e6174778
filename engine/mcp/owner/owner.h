// The process that runs shared MCP servers once for all of the user's tarvs. It ends soon after the last of
// them.
#pragma once

#include <string_view>

namespace tarv::mcp_owner {

// The word by which tarv starts itself as the owner; the home folder follows it.
inline constexpr std::string_view startWord = "--tarv-internal-mcp-owner";

// The whole process: its exit status. 0 also when there is an owner already.
int run(std::string_view homeFolder);

}  // namespace tarv::mcp_owner
