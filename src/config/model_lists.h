// Which models the user's providers offer.
#pragma once

#include "engine/base/call_control.h"
#include "engine/config/connections/model_entry.h"
#include "src/text/outcome.h"

namespace tarv::config {

struct ProviderModels {
  std::string provider;
  std::vector<ModelEntry> models;
  bool is_off = false;  // a server on this machine that lists none: nobody can use its models now
};

// Asks the servers of all connections that are ready, at the same time; one that doesn't answer within six
// seconds gives what its definition describes.
std::vector<ProviderModels> fetch_model_lists(const CancelToken& cancel = {});

// The local server calls them by these names, but lists only those that it has called before.
std::vector<ModelEntry> ollama_cloud_models(std::string_view site, const CallControl& control);

// What the provider's own server lists: the first model that answers prompts; none when it can't be had.
std::optional<std::string> first_model(std::string_view provider);
// Asks a new connection for its models. Fails with why it would not answer a prompt: the key, the address.
Outcome<> check_connection(const std::string& provider);

// Whether a server for models listens there. Waits two seconds at most.
bool server_answers(const std::string& base_url);

}  // namespace tarv::config
