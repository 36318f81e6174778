// Which layer of the settings saved each provider's model, so that a model that the user chose can be told
// from one that a repository or the environment brought along.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/settings/settings_object.h"

namespace tarv {

enum class ProvenanceLayer : std::uint8_t { none, userGlobal, project, userWorkspace, environment };

class Provenance {
 public:
  // Later layers take the place of earlier ones.
  void recordObject(const Settings& settings, ProvenanceLayer layer);
  void recordModel(std::string_view provider, ProvenanceLayer layer);
  void recordProvider(ProvenanceLayer layer) { provider_ = layer; }

  ProvenanceLayer ofModel(std::string_view provider) const;
  ProvenanceLayer ofProvider() const { return provider_; }

 private:
  struct Entry {
    std::string provider;
    ProvenanceLayer layer;
  };
  std::vector<Entry> models_;
  ProvenanceLayer provider_ = ProvenanceLayer::none;
};

}  // namespace tarv
