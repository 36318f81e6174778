// What every model provider can do: the gateway, the subscriptions and custom connections each have one.
#pragma once

#include <chrono>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/connections/model_entry.h"
#include "engine/providers/call.h"

namespace tarv {

// Why a model list could not be loaded.
enum class CatalogFailureReason : std::uint8_t {
  authentication,
  rateLimited,
  gatewayUnavailable,
  cancellation,
  transport,
  malformedResponse,
  httpStatus,
  resourceExhausted,
  runtime,
};

struct ModelListFailure {
  CatalogFailureReason reason = CatalogFailureReason::runtime;
  std::optional<int> status;
  bool retryable = false;
};

struct ModelListRequest {
  std::optional<Credential> credential;
  bool hostManaged = false;
  // Renewing a sign-in takes a moment: it is left to whoever loads the list. May be empty.
  std::function<std::optional<Credential>()> renewCredential;
  CallControl control;
  // Hears why the list holds only the models of the settings. May be empty.
  std::function<void(std::string_view)> warn;
};

class ProviderBackend {
 public:
  virtual ~ProviderBackend() = default;

  virtual const ProviderRef& provider() const = 0;

  // The body that `call` would send.
  virtual Result<std::string> encode(const ModelCallRequest& request) const = 0;

  // One exchange with the provider. Calls request.admit once before it sends anything. Whoever wants the
  // checks, the observer and the trace around it uses providers::buildCallOutcome.
  virtual ModelCallOutcome call(const ModelCallRequest& request, CallFailureNote& note) = 0;

  // What of an answer's replay still fits after some of its calls were taken out: nothing when none of it
  // does. `calls` are those that stay. Errors: InvalidProviderState, ProviderStateTooLarge.
  virtual Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                          const std::vector<ToolCall>& calls, bool keepText,
                                                          bool keepReasoning) const = 0;

  virtual std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) = 0;
  // How old a list may grow before it is loaded again; absent: it is kept.
  virtual std::optional<std::chrono::milliseconds> listAge() const = 0;
  // What is known of a model without its list.
  virtual ModelCapabilities capabilities(std::string_view model) const = 0;
  // Of how many tokens the server remembers the conversation, where that is less than the model could take.
  virtual std::optional<std::uint32_t> loadedContext(std::string_view /*model*/) const {
    return std::nullopt;
  }
  // The model that names conversations; empty: the session's own.
  virtual std::string_view titleModel() const = 0;
};

}  // namespace tarv
