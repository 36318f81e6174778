// What a server is started with: a program's command, environment and folder; an address's headers.
#pragma once

#include <expected>

#include "engine/mcp/client/stdio_channel.h"
#include "engine/mcp/status.h"
#include "engine/net/http.h"

namespace tarv::mcp {

// Where a session works. The same for all of its servers.
struct Surroundings {
  std::string workspace;
  std::string userHome;
};

struct HeldBack {
  McpServerState state;
  std::string variable;  // that is missing or can't be used
};
// Why the server can't start as configured; nothing when it can.
std::optional<HeldBack> heldBack(const McpServerConfig& server);
// "the server is disabled"
std::string describe(const HeldBack& reason, const McpServerConfig& server);

Command commandOf(const McpServerConfig& server, const Surroundings& surroundings);
// Its own and those that come from variables. Of a server that is not held back.
std::vector<net::Header> headersOf(const McpServerConfig& server);

// What the server knows the user by in place of a login: "the token in $NAME". Nothing when the saved login
// does.
std::optional<std::string> ownLogin(const McpServerConfig& server);

// The command as people type it: words with blanks or quotes in them stand in quotes.
std::string commandLine(const McpServerConfig& server);
// That, or the address, fit to be shown.
std::string shownTarget(const McpServerConfig& server);

}  // namespace tarv::mcp
