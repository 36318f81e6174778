/*
 * Asks model servers what they offer and turns the answers into lists, a first choice or a message
 * for the user. fetch_model_lists queries the ready connections side by side, one thread for each,
 * while first_model and check_connection share a helper that queries a single provider. The lists
 * come from the engine's own listing, but for the Ollama cloud its public tags are tried first. A
 * failed request ends as an empty result or a message.
 */
#include "src/config/model_lists.h"

#include "engine/auth/command_auth.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_errors.h"
#include "engine/net/http.h"
#include "engine/net/url.h"
#include "engine/providers/model_list.h"
#include "src/config/providers.h"
#include "src/text/i18n.h"

namespace tarv::config {

namespace {

// Becomes one fixed point in time per call, so a second request made in the same call has just
// what is left of the six seconds.
constexpr std::chrono::seconds longest(6);
constexpr std::string_view ollama_site = "https://ollama.com";

}  // namespace

std::vector<ModelEntry> ollama_cloud_models(std::string_view site, const CallControl& control) {
  constexpr std::size_t most_bytes = 8 << 20;
  net::Request request{.url = std::string(site) + "/api/tags", .cancel = control.cancel};
  request.deadline = control.deadline;
  const auto response = net::requestCancellable(request, most_bytes);
  // Any status but 200, and a body that is no JSON object, counts as no list at all.
  const auto listed =
      response && response->head.status == 200 ? json::parseObject(response->body) : std::nullopt;
  const json::Value* models = listed ? listed->find("models") : nullptr;
  std::vector<ModelEntry> found;
  if (!models || !models->array()) return found;
  for (const json::Value& model : *models->array()) {
    const std::string name(json::textMember(model, "name"));
    // A name that already has a tag gets a suffix, and one without gets a tag: "gpt-oss:120b"
    // becomes "gpt-oss:120b-cloud", "glm-5" becomes "glm-5:cloud".
    if (!name.empty()) found.push_back({.id = name + (name.contains(':') ? "-cloud" : ":cloud")});
  }
  return found;
}

std::vector<ProviderModels> fetch_model_lists(const CancelToken& cancel) {
  const auto connections = connections::loadConfigured();
  if (!connections) return {};
  std::vector<ProviderModels> lists;
  // The vector has to be complete before the first thread starts: the threads hold references to
  // its elements, and a later push_back could move them.
  for (const ProviderEntry& entry : load_providers().entries) {
    if (entry.ready && connections::findConfiguredProvider(connections->providers, entry.name))
      lists.push_back({entry.name, {}});
  }
  CommandAuth tokens;
  const CallControl control{.deadline = std::chrono::steady_clock::now() + longest, .cancel = cancel};
  // Declared after everything that the threads refer to, so that it is destroyed, and the threads
  // joined, before those go.
  std::vector<std::jthread> requests;
  for (ProviderModels& list : lists) {
    const ConfiguredProvider* connection =
        connections::findConfiguredProvider(connections->providers, list.provider);
    requests.emplace_back([&list, &tokens, &control, connection] {
      if (list.provider == "ollama-cloud") list.models = ollama_cloud_models(ollama_site, control);
      // When the public tags gave nothing, the cloud is asked like any other connection.
      if (!list.models.empty()) return;
      if (auto models = providers::listConfiguredModels(*connection, &tokens, {.control = control}))
        list.models = std::move(*models);
      const auto address = net::parseUrlParts(connection->baseUrl);
      // An empty list from a remote host, or from a connection that doesn't fetch models, doesn't
      // count as off.
      list.is_off =
          list.models.empty() && connection->fetchModels && address && net::hostIsLoopback(address->host);
    });
  }
  requests.clear();  // waits for them
  return lists;
}

namespace {

struct Listed {
  std::vector<ModelEntry> models;
  std::string problem;
};

// Nothing means that no such connection is configured. A result with no models means that it was
// asked, and `problem` then holds the last warning, if one came.
std::optional<Listed> ask(std::string_view provider) {
  const auto connections = connections::loadConfigured();
  const ConfiguredProvider* connection =
      connections ? connections::findConfiguredProvider(connections->providers, provider) : nullptr;
  if (!connection) return {};
  CommandAuth tokens;
  Listed listed;
  ModelListRequest request{.control = {.deadline = std::chrono::steady_clock::now() + longest}};
  request.warn = [&](std::string_view why) { listed.problem = why; };
  if (auto models = providers::listConfiguredModels(*connection, &tokens, request))
    listed.models = std::move(*models);
  return listed;
}

// Judges by parts of the id, in any case: "text-embedding-3-small" is out because of "embed". An
// id with none of these parts is taken to write text.
bool writes_text(std::string_view id) {
  const std::string name = text::lowered(id);
  return std::ranges::none_of(std::array{"embed", "whisper", "tts", "moderation", "guard", "rerank", "image"},
                              [&](const char* other) { return name.contains(other); });
}

}  // namespace

std::optional<std::string> first_model(std::string_view provider) {
  const auto listed = ask(provider);
  if (!listed) return {};
  const auto found =
      std::ranges::find_if(listed->models, [](const ModelEntry& model) { return writes_text(model.id); });
  if (found == listed->models.end()) return {};
  return found->id;
}

Outcome<> check_connection(const std::string& provider) {
  const auto listed = ask(provider);
  if (!listed) return {};
  // Looked at before the empty list, because a request that failed can leave the list empty too.
  if (!listed->problem.empty()) {
    const std::string_view why = listed->problem;
    // Keeps what stands between the first ": " and the first ";", so "x: no route; retry" gives
    // "no route".
    const std::size_t start = why.find(": "), end = why.find(';');
    return told(
        i18n::tr_args("Saved, but {name} can't be used yet: {reason}.",
                      {{"name", provider}, {"reason", std::string(why.substr(start + 2, end - start - 2))}}));
  }
  if (listed->models.empty())
    return told(i18n::tr_args("{name} answers, but has no model yet. Add one there, then connect again.",
                              {{"name", provider}}));
  return {};
}

// A 401 or 404 counts as an answer, since something listens there; a status from 500 up or no
// response doesn't.
bool server_answers(const std::string& base_url) {
  constexpr std::size_t most_bytes = 8 << 20;
  net::Request request{.url = base_url + "/models"};
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  const auto response = net::requestCancellable(request, most_bytes);
  return response && response->head.status < 500;
}

}  // namespace tarv::config
