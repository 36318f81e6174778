// What the address and the headers of a remote server must be like. Every answer is a clause for the user
// that follows a colon, empty when all is well.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/mcp/server_entry.h"

namespace tarv::mcp_config {

// https, or plain http on this machine; no user name, fragment or blanks.
std::string_view urlProblem(std::string_view url);

std::string_view headersProblem(const McpServerConfig::Pairs& headers);
// Whether the transport sets this header itself, so that nobody else can.
bool isReservedHeader(std::string_view name);
bool isAuthorizationHeader(std::string_view name);

// The form of an environment variable's name.
bool isVariableName(std::string_view name);

}  // namespace tarv::mcp_config
