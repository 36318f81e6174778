#include "engine/providers/gateway_backend.h"

#include <fmt/format.h>

#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/version.h"
#include "engine/config/connections/gateway_endpoint.h"
#include "engine/net/url.h"
#include "engine/providers/exchange.h"
#include "engine/providers/gateway.h"
#include "engine/providers/gateway_catalog.h"
#include "engine/providers/gateway_diagnostics.h"
#include "engine/providers/gateway_replay.h"
#include "engine/providers/model_ids.h"

namespace tarv::gateway {
namespace {

using namespace providers;

constexpr net::Milliseconds stallLimit{600000};
constexpr net::Milliseconds longestRetryAfter{5000};

Result<> checkCredential(const ModelCallRequest& request) {
  if (request.hostManaged || !request.credential) return {};
  switch (request.credential->kind) {
    case CredentialKind::configured:
      return fail(Error::ConfiguredCredentialCannotAuthorizeGateway);
    case CredentialKind::chatgptSubscription:
    case CredentialKind::grokSubscription:
    case CredentialKind::geminiApiKey:
    case CredentialKind::googleSubscription:
      return fail(Error::SubscriptionCredentialCannotAuthorizeGateway);
    default:
      return {};
  }
}

bool isTraceId(std::string_view id) {
  return text::isName(id, 128, "_-.");
}

std::vector<net::Header> headers(const ModelCallRequest& request) {
  std::vector<net::Header> list;
  const auto add = [&list](std::string_view name, std::string_view value) {
    if (!value.empty()) list.emplace_back(name, value);
  };
  add("HTTP-Referer", TARV_WEB_SITE);
  add("X-Title", "tarv");
  add("x-quorvel-gateway-extended-time", "true");
  add("ai-gateway-protocol-version", "0.0.1");
  add("ai-language-model-specification-version", "4");
  add("ai-language-model-id", request.model.model);
  add("ai-language-model-streaming", "true");
  if (!request.hostManaged && request.credential)
    add("x-quorvel-ai-gateway-team", request.credential->teamId.value_or(""));
  add("x-session-id", request.sessionId);
  add("x-session-affinity", request.sessionId);
  if (isTraceId(request.sessionId)) add("x-ai-trace-id", request.sessionId);
  if (request.purpose == CallPurpose::agent) {
    add("x-ai-trace-kind", request.subagent ? "subagent" : "main");
    if (request.subagent && isTraceId(request.parentTraceId))
      add("x-ai-parent-trace-id", request.parentTraceId);
  }
  return list;
}

// Errors after which the same request may go out again: nobody has answered it.
bool mayConnectAgain(Error error, bool requestSent) {
  switch (error) {
    case Error::ConnectionResetByPeer:
    case Error::SocketUnconnected:
    case Error::ConnectionTimedOut:
    case Error::LocalAddressGone:
    case Error::HttpConnectionClosing:
      return true;
    case Error::TlsInitializationFailed:
      return !requestSent;
    default:
      return false;
  }
}

// How long to wait before the next attempt; nothing when there shall be none.
std::optional<net::Milliseconds> retryWait(const ModelCallOutcome& outcome, const CallFailureNote& note,
                                           std::uint32_t attempt) {
  const net::Milliseconds wait{150 * attempt};
  if (!outcome)
    return mayConnectAgain(outcome.error(), note.requestSent) ? std::optional(wait) : std::nullopt;
  const auto* refusal = std::get_if<ProviderFailure>(&*outcome);
  const RetryDecision retry = refusal && refusal->status ? classifyHttpFailure(*refusal) : RetryDecision();
  if (retry.kind != RetryClass::rateLimited && retry.kind != RetryClass::server) return std::nullopt;
  return retry.delayMs ? std::min(net::Milliseconds(*retry.delayMs), longestRetryAfter) : wait;
}

class GatewayBackend final : public ProviderBackend {
 public:
  const ProviderRef& provider() const override { return ref_; }
  Result<std::string> encode(const ModelCallRequest& request) const override {
    return encodeRequest(request);
  }
  ModelCallOutcome call(const ModelCallRequest& request, CallFailureNote& note) override;
  Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                  const std::vector<ToolCall>& calls, bool keepText,
                                                  bool keepReasoning) const override {
    return gateway::filterReplay(replay, calls, keepText, keepReasoning);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override {
    return loadModelCatalogue(request);
  }
  std::optional<std::chrono::milliseconds> listAge() const override { return std::chrono::minutes(5); }
  ModelCapabilities capabilities(std::string_view model) const override {
    const modelIds::RouteTraits traits = modelIds::routeTraits(model);
    return {.contextWindow = traits.contextWindow, .supports = {.fast = traits.fast}};
  }
  std::string_view titleModel() const override { return "openai/gpt-5.6-luna"; }

 private:
  const ProviderRef ref_;
};

ModelCallOutcome GatewayBackend::call(const ModelCallRequest& request, CallFailureNote& note) {
  TRY(checkCredential(request));
  std::string encoded;
  if (!request.readyBody) encoded = TRY(encode(request));
  const std::string& body = request.readyBody ? *request.readyBody : encoded;

  StreamTarget target{.name = "gateway",
                      .url = TRY(chatUrl()),
                      .headers = headers(request),
                      .headersAreSecret = false,
                      .stallLimit = stallLimit};
  const bool hasSecret = !request.hostManaged && request.credential && !request.credential->secret.empty();
  if (hasSecret) target.credential = &request.credential->secret;

  TRY(askAdmission(request));
  bool answeredBefore = false;
  for (std::uint32_t attempt = 1;; ++attempt) {
    ModelCallOutcome outcome = streamingExchange(target, body, decodeStream, request, note);
    const auto wait = attempt < request.attempts ? retryWait(outcome, note, attempt) : std::nullopt;
    if (!wait) {
      if (!outcome && note.transport == TransportFailureClass::unreachable)
        note.endpoint = notAnswering(target.url);
      if (!outcome) return outcome;
      if (auto* refusal = std::get_if<ProviderFailure>(&*outcome); refusal && refusal->status) {
        refusal->validationSummary = validationSummary(refusal->message);
        refusal->requestSummary = requestSummary(body);
      } else if (auto* reply = std::get_if<ModelReply>(&*outcome)) {
        reply->recoveredAfterRetry = answeredBefore;
        log::event(request.trace, "gateway", "stream_complete",
                   "resolved_model={} served_by={} finish={} text_bytes={} tool_calls={}",
                   reply->servedModel.empty() ? request.model.model : reply->servedModel, reply->servedBy,
                   reply->finish ? finishReasonName(*reply->finish) : "(none)", reply->text.size(),
                   reply->calls.size());
      }
      return outcome;
    }
    log::event(request.trace, "gateway", "http_retry", "attempt={} wait_ms={}", attempt, wait->count());
    const auto* refusal = outcome ? std::get_if<ProviderFailure>(&*outcome) : nullptr;
    answeredBefore = answeredBefore || !refusal || refusal->status >= 500;
    if (request.control.cancel.waitFor(wait->count())) return fail(Error::Cancelled);
  }
}

}  // namespace

std::unique_ptr<ProviderBackend> makeBackend() {
  return std::make_unique<GatewayBackend>();
}

Result<std::string> chatUrl() {
  if (const auto url = env::get("TARV_TEST_GATEWAY_CHAT_URL")) {
    if (net::parseEndpointUrl(*url) != net::EndpointUrl::accepted) return fail(Error::InvalidE2EGatewayUrl);
    return std::string(*url);
  }
  const auto url = env::get("TARV_GATEWAY_CHAT_URL");
  if (url && net::parseEndpointUrl(*url) == net::EndpointUrl::accepted) return std::string(*url);
  return connections::gatewayBaseUrl() + "/v4/ai/language-model";
}

std::string notAnswering(std::string_view url) {
  const std::string& own = connections::gatewayEndpoint().baseUrl;
  const bool below = url.starts_with(own) && (url.size() == own.size() || url[own.size()] == '/');
  if (own.empty() || !below) return {};
  const auto parts = url::splitUrl(own);
  return fmt::format("Gateway endpoint at {} is not answering",
                     parts ? parts->hostAndPort : std::string_view(own));
}

}  // namespace tarv::gateway
