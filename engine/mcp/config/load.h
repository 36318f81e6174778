// Gathers the MCP servers of a session from all who may name some.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/mcp/config/file.h"

namespace tarv::mcp_config {

struct Sources {
  std::optional<std::string> userHome;  // without one neither mcp.json nor approvals are read
  std::string workspace;                // absolute, without links
  bool userFile = true;                 // protocol clients that bring servers of their own do without it
  std::vector<McpServerConfig> requested = {};  // by the client of the protocol server
};

// Of several servers with one name the first counts: requested, then the user's, then those of mods, then the
// project's. A project's servers that the user has not approved are in the list, unapproved and as they are
// written. Reads two or three small files; starts nothing.
McpConfig load(Sources sources);

// The servers of the project's file alone, as they are written, with what the user approved of them.
McpConfig loadProject(const Sources& sources);

// Where the two files are.
std::string userFilePath(std::string_view userHome);
std::string projectFilePath(std::string_view workspace);

}  // namespace tarv::mcp_config
