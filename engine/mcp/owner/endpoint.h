// Where the owner of shared MCP servers listens: one for each build of tarv and each home folder.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/files/files.h"
#include "engine/mcp/client/stdio_channel.h"

namespace tarv::mcp_owner {

struct Endpoint {
  std::string folder;      // "run" in the home folder
  std::string lockName;    // in it
  std::string socketPath;  // likewise
};
Endpoint endpointIn(std::string_view homeFolder);

// Sessions that start a program in the very same way share it.
std::string keyOf(const mcp::Command& command);

}  // namespace tarv::mcp_owner
