// The answer of `tarv models`, as lines for people or as one JSON object.
#pragma once

#include <string>
#include <vector>

#include "engine/config/connections/provider_config.h"
#include "engine/providers/backend.h"

namespace tarv {

struct ModelsReport {
  ProviderRef provider;
  std::vector<ModelEntry> models;
  // The gateway was asked without a credential, and a team's own models are not in the list.
  bool privateModelsHidden = false;
  std::string whyHidden;  // what keeps a sign-in from being used; may be empty
  std::vector<ConfiguredProvider> connections;
};

namespace models {

std::string reportText(const ModelsReport& report);
std::string reportJson(const ModelsReport& report);

}  // namespace models

}  // namespace tarv
