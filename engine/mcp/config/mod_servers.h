// The MCP servers that installed mods bring. A mod's program must be one of its own files.
#pragma once

#include <expected>
#include <string>
#include <vector>

#include "engine/mcp/config/file.h"
#include "engine/mods/installed.h"

namespace tarv::mcp_config {

struct ServerProblem {
  std::string server;  // empty: of the whole object
  std::string text;    // a clause: "its \"url\" isn't valid"
};

// Those of one manifest's "mcp", for a mod whose files are at `path`. One bad entry costs them all.
std::expected<std::vector<McpServerConfig>, ServerProblem> convertServers(const json::Value& servers,
                                                                          const std::string& mod,
                                                                          const std::string& path);

// Whether the program lies in the mod's folder, once its variables have their values.
bool staysInMod(const McpServerConfig& server);

// Those of all mods but for names that `configured` has already. A name that several mods define stands for
// nothing.
McpConfig loadFromMods(const mods::PinnedSet& mods, const std::vector<McpServerConfig>& configured);

}  // namespace tarv::mcp_config
