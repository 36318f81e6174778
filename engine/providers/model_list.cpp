/*
 * Builds the model list of a connection from its settings and, if they ask for it, from the
 * server's "/models". listConfiguredModels puts the described models first, then calls fetchIds,
 * which gets a credential, sends the request under one deadline and gives the body to readIds.
 * Failures travel as short words, which explain turns into text for the user. Those words are
 * compared as strings, so a new one needs its own line there.
 */
#include "engine/providers/model_list.h"

#include <fmt/format.h>

#include <unordered_set>

#include "engine/base/cancel.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/providers/configured_model.h"

namespace tarv::providers {
namespace {

// 4194304 bytes. A longer reply ends as StreamTooLong, which fetchIds reports as malformed.
constexpr std::size_t maxList = 4 << 20;

// Why the server's list could not be had, in the words of the trace.
using Failure = std::string_view;

std::string_view explain(Failure failure) {
  if (failure == "credential") return "its key or a header is not set in the environment";
  if (failure == "transport") return "the server could not be reached";
  if (failure == "timeout") return "the server did not answer in time";
  if (failure == "http_status") return "the server refused the request";
  // Whatever is not named above comes out as a cancel.
  return failure == "malformed" ? "the reply was not a model list" : "the request was cancelled";
}

std::expected<std::vector<std::string>, Failure> readIds(std::string_view body) {
  const auto root = json::parse(body);
  if (!root) return std::unexpected("malformed");
  // Two shapes are accepted: a bare array, or an object with the array under "data".
  const json::Value* data = root->array() ? &*root : root->find("data");
  if (!data || !data->array()) return std::unexpected("malformed");
  std::vector<std::string> ids;
  // The views point into `root`, which outlives the set. Views into `ids` would break when the
  // vector grows and moves its strings.
  std::unordered_set<std::string_view> known;  // lists of any length come from outside
  for (const json::Value& element : *data->array()) {
    const json::Value* id = element.find("id");
    // An entry without a usable id is dropped, and the rest of the list still counts.
    if (!id || !id->string() || !connections::validateModelId(*id->string())) continue;
    if (known.insert(*id->string()).second) ids.push_back(*id->string());
  }
  return ids;
}

std::expected<std::vector<std::string>, Failure> fetchIds(const ConfiguredProvider& provider,
                                                          CommandTokens* tokens, const CallControl& control) {
  const auto limit = std::chrono::milliseconds(provider.timeouts.firstResponseMs.value_or(30000));
  const net::Instant latest = std::chrono::steady_clock::now() + limit;
  // The earlier of the provider's limit, 30 seconds if unset, and the caller's deadline. It is
  // fixed before the credential is fetched, so time spent on a helper command is missing from the
  // request.
  const CallControl bounded{.deadline = std::min(latest, control.deadline.value_or(latest)),
                            .cancel = control.cancel};
  CommandTokens::Token token;
  if (provider.auth == ConnectionAuth::bearer) {
    const auto key = env::get(provider.authEnv);
    if (!key || key->empty() || !isUsableKey(*key)) return std::unexpected("credential");
    token.secret = SecretString(*key);
  } else if (provider.auth == ConnectionAuth::command) {
    // Without a token store the call ends here as a credential failure, so past this branch
    // `tokens` is not null.
    auto obtained = tokens ? tokens->obtain(provider, bounded) : fail(Error::HelperFailed);
    if (!obtained) {
      const Error error = obtained.error();
      const bool helper = error == Error::HelperFailed || error == Error::TooManyConnections;
      return std::unexpected(error == Error::Cancelled ? "cancelled" : helper ? "credential" : "timeout");
    }
    token = std::move(*obtained);
  }
  // Waits for the token, because a token can bring headers of its own.
  const auto headers = buildRequestHeaders(provider, token.headers);
  if (!headers) return std::unexpected("credential");

  net::Request request{.url = provider.baseUrl + "/models", .acceptCompressed = true};
  request.headers.emplace_back("accept", std::string_view("application/json"));
  request.headers.insert(request.headers.end(), headers->begin(), headers->end());
  // The secret goes into one header only: x-api-key or Authorization.
  if (isAnthropicKey(provider, token.secret.view()))
    request.headers.emplace_back("x-api-key", token.secret);
  else if (!token.secret.empty())
    request.headers.emplace_back("Authorization", net::bearer(token.secret));
  request.cancel = bounded.cancel;
  request.deadline = bounded.deadline;
  const auto response = net::requestCancellable(request, maxList);
  if (!response) {
    const Error error = response.error();
    if (error == Error::Cancelled) return std::unexpected("cancelled");
    if (error == Error::Timeout) return std::unexpected("timeout");
    // A reply that was too long did arrive, so it counts as a bad one and not as an unreachable
    // server.
    const bool bad = error == Error::StreamTooLong ||
                     net::classifyReadError(error).kind == net::TransferFailureKind::badResponse;
    return std::unexpected(bad ? "malformed" : "transport");
  }
  if (response->head.status == 200) return readIds(response->body);
  // The server refused the token, so the store is told which one by its generation.
  if (provider.auth == ConnectionAuth::command && response->head.status == 401) {
    tokens->refuse(connections::configuredProviderDigest(provider), token.generation);
  }
  return std::unexpected("http_status");
}

}  // namespace

std::expected<std::vector<ModelEntry>, ModelListFailure> listConfiguredModels(
    const ConfiguredProvider& provider, CommandTokens* tokens, const ModelListRequest& request) {
  const CallControl& control = request.control;
  const ModelListFailure cancelled{.reason = CatalogFailureReason::cancellation};
  const auto isCancelled = [&control] { return control.cancel.cancelled(); };
  if (isCancelled()) return std::unexpected(cancelled);

  std::vector<ModelEntry> models;
  for (const ModelSpec& spec : provider.modelMetadata) {
    models.push_back(modelEntry(lookupModelSpec(provider, spec.id).value_or(spec)));
  }
  if (!provider.fetchModels) return models;
  const auto ids = fetchIds(provider, tokens, control);
  // Asked again before `ids` is looked at: a cancel during the fetch has to fail the call, even if
  // a list came back, and must not raise a warning about the server.
  if (isCancelled()) return std::unexpected(cancelled);
  if (!ids) {
    log::trace("gateway", "event=model_list_failed provider={} reason={}", provider.name, ids.error());
    if (request.warn)
      request.warn(fmt::format("could not get the model list of {}: {}; showing the models in settings",
                               provider.name, explain(ids.error())));
    return models;
  }
  for (const std::string& id : *ids) {
    // Models from the settings are in the list already, and readIds has removed doubles among the
    // server's own. With a and b described and b and c listed, the result is a, b, c.
    if (std::ranges::find(provider.modelMetadata, id, &ModelSpec::id) != provider.modelMetadata.end())
      continue;
    models.push_back(modelEntry(lookupModelSpec(provider, id).value_or(ModelSpec{.id = id})));
  }
  return models;
}

}  // namespace tarv::providers
