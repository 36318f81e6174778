// The text of a configuration file as a list of servers.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/config/values/mcp_approvals.h"
#include "engine/mcp/server_entry.h"
#include "engine/mods/installed.h"

namespace tarv {

struct McpConfig {
  std::vector<McpServerConfig> servers;
  std::vector<std::string> notes;               // each mistake as one sentence that names the file
  std::shared_ptr<const mods::PinnedSet> mods;  // hold it as long as their servers run; null without mods
};

namespace mcp_config {

inline constexpr std::string_view projectFileName = ".mcp.json";
inline constexpr std::size_t mostFileBytes = 1u << 20;

// "~/.tarv/mcp.json" or "$TARV_HOME/mcp.json", as messages name the user's file.
std::string userFileLabel();

// Reads a whole file: the user's, or a project's with what the user approved of it. One bad entry never costs
// the others. References to variables still stand in the servers.
McpConfig parseFile(std::string_view text, McpConfigSource source, const McpApprovals& approvals = {});

// The same for the servers object alone, as mods have it. `origin` names its file to people.
void parseServers(const json::Value& servers, McpConfigSource source, const std::string& origin,
                  const McpApprovals& approvals, McpConfig& out);

// A note about one server: "~/.tarv/mcp.json server 'db' was skipped: ...".
std::string serverNote(std::string_view origin, std::string_view server, std::string_view text);

// A key beside "mcpServers" that looks like a misspelling of it and holds servers; with a name, only one that
// holds this server. The answer is a clause that tells what to do, or empty.
std::string misspelledKey(const json::Value& root, std::string_view server = "");

}  // namespace mcp_config
}  // namespace tarv
