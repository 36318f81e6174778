#include "src/config/model_lists.h"

#include "engine/auth/command_auth.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/net/http.h"
#include "engine/providers/model_list.h"
#include "src/config/providers.h"

namespace tarv::config {

std::vector<ProviderModels> fetch_model_lists(const CancelToken& cancel) {
  constexpr std::chrono::seconds longest(6);
  const auto connections = connections::loadConfigured();
  if (!connections) return {};
  std::vector<ProviderModels> lists;
  for (const ProviderEntry& entry : load_providers().entries) {
    if (entry.ready && connections::findConfiguredProvider(connections->providers, entry.name))
      lists.push_back({entry.name, {}});
  }
  CommandAuth tokens;
  const CallControl control{.deadline = std::chrono::steady_clock::now() + longest, .cancel = cancel};
  std::vector<std::jthread> requests;
  for (ProviderModels& list : lists) {
    const ConfiguredProvider* connection =
        connections::findConfiguredProvider(connections->providers, list.provider);
    requests.emplace_back([&list, &tokens, &control, connection] {
      if (auto models = providers::listConfiguredModels(*connection, &tokens, {.control = control}))
        list.models = std::move(*models);
    });
  }
  requests.clear();  // waits for them
  return lists;
}

bool server_answers(const std::string& base_url) {
  constexpr std::size_t most_bytes = 8 << 20;
  net::Request request{.url = base_url + "/models"};
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  const auto response = net::requestCancellable(request, most_bytes);
  return response && response->head.status < 500;
}

}  // namespace tarv::config
