// Reads one server's entry of mcp.json, .mcp.json or a mod, as this and other agents write them.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/mcp/server_entry.h"

namespace tarv::mcp_config {

struct ReadEntry {
  McpServerConfig server;            // references such as ${NAME} still stand in it
  std::vector<std::string> ignored;  // members that have no effect here: "\"required\", which tarv ignores"
};

// Else why it can't be used, as a clause that follows a colon: "its \"type\" isn't valid".
std::expected<ReadEntry, std::string_view> readEntry(std::string_view name, const json::Value& value,
                                                     McpConfigSource source);

// Whether a value looks like a server's entry, wherever it stands.
bool looksLikeEntry(const json::Value& value);

}  // namespace tarv::mcp_config
