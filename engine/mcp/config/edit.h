// Changes mcp.json and .mcp.json: one change after another, whichever process makes it, and never one that
// leaves a file that tarv would not read.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"
#include "engine/mcp/server_entry.h"

namespace tarv::mcp_config {

// Why something could not be done, as a clause that follows a colon.
template <class T>
using Edited = std::expected<T, std::string>;

// One of the two files.
struct ConfigFile {
  McpConfigSource source;  // user or project
  std::string path;
  std::string label;  // as messages name it
};
ConfigFile userFile(std::string_view userHome);
ConfigFile projectFile(std::string_view workspace);

Edited<bool> holdsServer(const ConfigFile& file, std::string_view name);

// `entry` is checked as it will be read.
Edited<void> addServer(std::string_view userHome, const ConfigFile& file, const std::string& name,
                       const json::Value& entry);

// Answers the address that the entry had; empty for a program, or when there was no such server.
Edited<std::string> removeServer(std::string_view userHome, const ConfigFile& file, std::string_view name);

// What the user most likely meant when no file has the server: a clause about a misspelled key of the user's
// file that holds it, or empty.
std::string misspelledKeyWith(const ConfigFile& file, std::string_view name);

}  // namespace tarv::mcp_config
