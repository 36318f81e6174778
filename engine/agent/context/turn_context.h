// What the model is told about where it works, before anything else.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/values/permission_types.h"
#include "engine/conversation/provider.h"

namespace tarv {

struct TurnContextRequest {
  std::string workspace;  // empty: there is none
  std::optional<SessionBinding> model;
  std::vector<std::string> addedFolders;  // that tools may use as well
  PermissionMode permissionMode = PermissionMode::automatic;
  bool interactive = true;  // somebody can answer questions

  // Set where a host has the workspace and this machine does not.
  struct SuppliedFacts {
    std::string workspace;
    std::string currentFolder;
    std::string home;
  };
  std::optional<SuppliedFacts> supplied;
};

namespace turnContext {

// The texts, in their order. They change when the workspace or the run's settings do.
std::vector<std::string> runtimeContext(const TurnContextRequest& request);

}  // namespace turnContext
}  // namespace tarv
