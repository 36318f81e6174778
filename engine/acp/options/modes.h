// The session modes: how much the agent may do without asking.
#pragma once

#include <span>

#include "engine/acp/server.h"

namespace tarv::acp {

struct SessionMode {
  std::string_view id, name, description;
  PermissionMode permission;
};
std::span<const SessionMode> sessionModes();
const SessionMode& modeOf(PermissionMode permission);

// For the session, and for later ones. Any time, also while a prompt runs.
std::expected<void, RpcError> changeMode(AcpServer& server, std::string_view id);

}  // namespace tarv::acp
