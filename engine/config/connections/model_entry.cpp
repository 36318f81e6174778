/*
 * Finds a model by its exact id and lays the catalogue's facts over a copy of the fallback, so
 * that a limit given as 0 leaves the fallback's value in place.
 */
#include "engine/config/connections/model_entry.h"

#include <algorithm>

namespace tarv::connections {

ModelCapabilities capabilitiesFor(const std::vector<ModelEntry>& list, std::string_view id,
                                  const ModelCapabilities& fallback) {
  constexpr std::size_t mostEfforts = 16;
  const auto entry = std::ranges::find(list, id, &ModelEntry::id);
  if (entry == list.end()) return fallback;

  ModelCapabilities found = fallback;
  const std::size_t efforts = std::min(entry->reasoningEfforts.size(), mostEfforts);
  // Unlike the limits, the fallback's efforts are replaced even when the entry lists none.
  found.efforts.assign(entry->reasoningEfforts.begin(), entry->reasoningEfforts.begin() + efforts);
  if (entry->contextWindow != 0) found.contextWindow = entry->contextWindow;
  if (entry->maxOutputTokens != 0) found.maxOutputTokens = entry->maxOutputTokens;
  found.known = true;
  found.supports = entry->supports;
  // A listed effort implies reasoning, even where the catalogue's flag is false.
  found.supports.reasoning = found.supports.reasoning || !found.efforts.empty();
  found.images = found.supports.vision ? ImageSupport::native : ImageSupport::nonNative;
  return found;
}

}  // namespace tarv::connections
