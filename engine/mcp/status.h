// What becomes of a configured server, for those who list them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/mcp/server_entry.h"

namespace tarv {

enum class McpServerState : std::uint8_t {
  idle,  // does not run now
  connecting,
  ready,
  retrying,  // failed, and may be tried again
  failed,
  disabled,
  waitingForApproval,
  rejected,
  notSupported,
  missingVariable,
  invalidVariable,
};

struct McpServerStatus {
  std::string name;
  std::string origin;  // as configured
  McpConfigSource source = McpConfigSource::user;
  McpTransport transport = McpTransport::stdio;
  McpServerState state = McpServerState::idle;
  bool needsLogin = false;
  std::string problem;               // a clause: why it failed or is held back; may be empty
  std::string variable;              // of the last two states
  std::string version;               // of the protocol, once agreed on
  std::optional<std::size_t> tools;  // how many, once known
  std::size_t toolsLeftOut = 0;      // whose definitions can't be used
};

}  // namespace tarv
