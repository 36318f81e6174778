// The models that the maker's gateway offers, and the order in which they are shown.
#pragma once

#include <expected>
#include <string_view>
#include <vector>

#include "engine/providers/backend.h"

namespace tarv::gateway {

// Fetched anew each time, in catalogue order.
std::expected<std::vector<ModelEntry>, ModelListFailure> loadModelCatalogue(const ModelListRequest& request);

// Error: MalformedResponse.
Result<std::vector<ModelEntry>> parseCatalogue(std::string_view body);

// Tool users first, then the strongest, newest.
bool catalogueLessThan(const ModelEntry& a, const ModelEntry& b);
// A few recommended models of each provider first; the rest as it was.
std::vector<ModelEntry> arrangeModels(const std::vector<ModelEntry>& models);

// 0 flagships, 1 ordinary, 2 fast, 3 small, 4 previews.
int modelTier(std::string_view id);
// "openai/gpt" of "openai/gpt-5.6-luna"
std::string_view modelFamily(std::string_view id);

}  // namespace tarv::gateway
