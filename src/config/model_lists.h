// Which models the user's providers offer.
#pragma once

#include "engine/base/cancel.h"
#include "engine/config/connections/model_entry.h"

namespace tarv::config {

struct ProviderModels {
  std::string provider;
  std::vector<ModelEntry> models;
};

// Asks the servers of all connections that are ready, at the same time; one that doesn't answer within six
// seconds gives what its definition describes.
std::vector<ProviderModels> fetch_model_lists(const CancelToken& cancel = {});

// Whether a server for models listens there. Waits two seconds at most.
bool server_answers(const std::string& base_url);

}  // namespace tarv::config
