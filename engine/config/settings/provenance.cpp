/*
 * Keeps one layer for each provider whose model was saved, and one for the choice of provider. A
 * later record overwrites the earlier, so layers must be recorded from the weakest to the
 * strongest.
 */
#include "engine/config/settings/provenance.h"

#include <algorithm>

#include "engine/base/system/trace.h"

namespace tarv {

void Provenance::recordObject(const Settings& settings, ProvenanceLayer layer) {
  for (const ModelPreference& preference : settings.models) recordModel(preference.provider, layer);
  if (settings.provider) recordProvider(layer);
}

void Provenance::recordModel(std::string_view provider, ProvenanceLayer layer) {
  // The limit holds back new names only: a 36th is dropped and ofModel answers none for it, while
  // a name already stored still gets its new layer.
  constexpr std::size_t mostProviders = 35;
  const auto entry = std::ranges::find(models_, provider, &Entry::provider);
  if (entry != models_.end()) {
    entry->layer = layer;
  } else if (models_.size() < mostProviders) {
    models_.push_back({std::string(provider), layer});
  } else {
    log::trace("config",
               "dropping model provenance provider={}: provenance table holds at most {} provider names",
               provider, mostProviders);
  }
}

ProvenanceLayer Provenance::ofModel(std::string_view provider) const {
  const auto entry = std::ranges::find(models_, provider, &Entry::provider);
  return entry == models_.end() ? ProvenanceLayer::none : entry->layer;
}

}  // namespace tarv
