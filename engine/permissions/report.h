// What `tarv permissions` prints: the mode, the configured rules and what is wrong with them, the session's
// grants.
#pragma once

#include <string>
#include <vector>

#include "engine/config/values/permission_types.h"
#include "engine/conversation/permission.h"

namespace tarv::permissions {

struct PermissionsReport {
  std::string workspace;
  PermissionMode mode = PermissionMode::automatic;
  std::vector<PermissionRule> rules;
  std::vector<SessionGrant> grants;
  bool runtimeGrants = false;  // the grants are those of a running session
};

// For a rule that fits no tool that there could be without a client; empty for all others.
std::string unknownToolWarning(const PermissionRule& rule);

std::string formatReport(const PermissionsReport& report);  // whole lines
std::string reportAsJson(const PermissionsReport& report);  // without a line feed

}  // namespace tarv::permissions
