// The answer of `tarv status`: one fact to a line, or one JSON object.
#pragma once

#include <optional>
#include <string>

#include "engine/auth/status.h"
#include "engine/config/settings/settings_object.h"
#include "engine/hooks/summary.h"
#include "engine/mcp/config/file.h"

namespace tarv {

struct StatusReport {
  ModelRef model;
  std::string modelOrigin;  // "TARV_MODEL", "settings" or "default"
  ReasoningEffort effort;
  std::optional<std::string> endpoint;  // a model server of the user's own
  UpdateChannel updateChannel = UpdateChannel::stable;
  CredentialStatus credential;
  PermissionMode permissionMode = PermissionMode::ask;
  std::string workspace;
  std::optional<std::string> home;
  std::uint64_t agentStepLimit = 0;
  bool ultrafast = false;
  McpConfig mcp;
  HookSummary hooks;
};

namespace status {

std::string reportText(const StatusReport& report);
std::string reportJson(const StatusReport& report);

}  // namespace status

}  // namespace tarv
