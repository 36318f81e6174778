// What the client can choose for its session, as it was last told. Filled by options/model_groups.h.
#pragma once

#include <array>

#include "engine/providers/catalog.h"

namespace tarv {

struct OfferedModel {
  std::string id;
  std::vector<ReasoningEffort> efforts;
};

// The models of one provider.
struct ModelGroup {
  ProviderRef provider;
  std::string name;
  std::vector<OfferedModel> models;
};

// Changes only while no prompt runs.
struct Pickers {
  std::vector<ModelGroup> groups;
  std::vector<std::string> connections;  // names of the user's own
  ModelCapabilities model;               // of the session's

  std::string told;      // the client's copy of its options, as JSON text
  bool awaited = false;  // more models may come

  // The lists of the built-in providers that the session doesn't use now.
  std::array<ModelCatalog, 4> others;
};

}  // namespace tarv
