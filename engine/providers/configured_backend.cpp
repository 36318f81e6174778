#include "engine/providers/configured_backend.h"

#include <fmt/format.h>

#include <map>
#include <set>

#include "engine/base/text/text.h"
#include "engine/net/http.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/configured_model.h"
#include "engine/providers/exchange.h"
#include "engine/providers/messages.h"
#include "engine/providers/model_list.h"
#include "engine/providers/responses.h"

namespace tarv::providers {
namespace {

struct Wire {
  std::string_view path;
  Result<std::string> (*encode)(const ModelCallRequest&, const WireOptions&);
  StreamDecoder decode;
  ReplayFilter filterReplay;
};

const Wire& wireOf(Protocol protocol) {
  static constexpr Wire wires[] = {
      {"/chat/completions", openaiChat::encodeRequest, openaiChat::decodeStream, openaiChat::filterReplay},
      {"/responses", openaiResponses::encodeRequest, openaiResponses::decodeStream,
       openaiResponses::filterReplay},
      {"/messages", anthropicMessages::encodeRequest, anthropicMessages::decodeStream,
       anthropicMessages::filterReplay},
  };
  return wires[static_cast<std::size_t>(protocol)];
}

Error tokenError(Error error) {
  switch (error) {
    case Error::Cancelled:
    case Error::Timeout:
      return error;
    case Error::HelperFailed:
      return Error::ConfiguredCommandAuthFailed;
    default:
      return Error::ConfiguredCommandAuthLimit;
  }
}

// Whether the model doesn't know the reasoning that its connection describes: what is said of a provider need
// not hold for each of its models.
bool refusesToThink(const ProviderFailure& refusal) {
  if (refusal.status != 400 && refusal.status != 422) return false;
  const auto says = [&](std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(
        words, [&](std::string_view word) { return text::containsIgnoreCase(refusal.message, word); });
  };
  return says({"effort", "thinking", "reasoning"}) &&
         says({"support", "unrecognized", "unknown", "unexpected", "not permitted", "not allowed"});
}

// Of the answer to /api/ps; 0: it doesn't say. "llama3" runs as "llama3:latest".
std::uint32_t loadedContextIn(const json::Value& running, std::string_view model) {
  const json::Value* models = running.find("models");
  if (!models || !models->array()) return 0;
  for (const json::Value& each : *models->array()) {
    const std::string_view name = json::textMember(each, "model");
    const json::Value* length = each.find("context_length");
    if (length && (name == model || name == std::string(model) + ":latest"))
      return static_cast<std::uint32_t>(
          std::min<std::uint64_t>(length->unsignedInteger().value_or(0), UINT32_MAX));
  }
  return 0;
}

class ConfiguredBackend final : public ProviderBackend {
 public:
  ConfiguredBackend(ConfiguredProvider definition, CommandTokens* tokens)
      : definition_(std::move(definition)), tokens_(tokens), wire_(wireOf(definition_.protocol)) {
    ref_ = {ProviderKind::custom, definition_.name, connections::configuredProviderDigest(definition_)};
  }

  const ProviderRef& provider() const override { return ref_; }
  Result<std::string> encode(const ModelCallRequest& request) const override {
    return wire_.encode(request, wireOptions(definition_, request, thinks(request.model.model)));
  }
  ModelCallOutcome call(const ModelCallRequest& request, CallFailureNote& note) override;
  Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                  const std::vector<ToolCall>& calls, bool keepText,
                                                  bool keepReasoning) const override {
    return wire_.filterReplay(replay, calls, keepText, keepReasoning);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override {
    return listConfiguredModels(definition_, tokens_, request);
  }
  // A server may be started, or mended, while a session is open.
  std::optional<std::chrono::milliseconds> listAge() const override { return std::chrono::minutes(1); }
  ModelCapabilities capabilities(std::string_view model) const override {
    return modelCapabilities(definition_, model);
  }
  std::optional<std::uint32_t> loadedContext(std::string_view model) const override {
    const std::lock_guard lock(mutex_);
    const auto known = loaded_.find(model);
    return known == loaded_.end() || known->second == 0 ? std::nullopt : std::optional(known->second);
  }
  std::string_view titleModel() const override {
    return definition_.titleModel ? std::string_view(*definition_.titleModel) : std::string_view();
  }

 private:
  bool thinks(std::string_view model) const {
    const std::lock_guard lock(mutex_);
    return !unthinking_.contains(model);
  }
  Result<> checkCredential(const ModelCallRequest& request) const;
  void readLoadedContext(const std::string& model);

  const ConfiguredProvider definition_;
  CommandTokens* const tokens_;
  const Wire& wire_;
  ProviderRef ref_;
  mutable std::mutex mutex_;
  std::set<std::string, std::less<>> unthinking_;             // models that have refused to think
  std::map<std::string, std::uint32_t, std::less<>> loaded_;  // context of each model; 0: unknown
};

Result<> ConfiguredBackend::checkCredential(const ModelCallRequest& request) const {
  const auto& credential = request.credential;
  if (request.hostManaged || !credential || credential->kind != CredentialKind::configured) {
    return fail(Error::ConfiguredProviderCredentialRequired);
  }
  const std::string_view key = credential->secret.view();
  if (!isUsableKey(key)) return fail(Error::InvalidConfiguredProviderCredential);
  const bool wantsKey = definition_.auth == ConnectionAuth::bearer;
  if (wantsKey && key.empty()) return fail(Error::MissingConfiguredProviderCredential);
  if (!wantsKey && !key.empty()) return fail(Error::UnexpectedConfiguredProviderCredential);
  return {};
}

// Ollama loads a model with a few thousand tokens of context unless it is told otherwise, and drops what
// stands first without a word.
void ConfiguredBackend::readLoadedContext(const std::string& model) {
  const std::string& base = definition_.baseUrl;
  if (!definition_.name.starts_with("ollama") && !base.contains(":11434")) return;
  if (!base.starts_with("http://")) return;
  {
    const std::lock_guard lock(mutex_);
    if (!loaded_.emplace(model, 0).second) return;
  }
  net::Request request{.url = base.substr(0, base.find('/', 7)) + "/api/ps"};
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  const auto response = net::requestCancellable(request, 1 << 20);
  if (!response || response->head.status != 200) return;
  const auto running = json::parse(response->body);
  if (!running) return;
  const std::lock_guard lock(mutex_);
  loaded_[model] = loadedContextIn(*running, model);
}

ModelCallOutcome ConfiguredBackend::call(const ModelCallRequest& request, CallFailureNote& note) {
  TRY(checkCredential(request));
  std::string encoded;
  if (!request.readyBody) encoded = TRY(encode(request));

  const ConnectionTimeouts& timeouts = definition_.timeouts;
  StreamTarget target{.name = definition_.name, .url = definition_.baseUrl + std::string(wire_.path)};
  target.connectLimit = net::Milliseconds(timeouts.connectMs.value_or(30000));
  // A server of one's own first loads the model and reads the prompt. Whoever hangs up makes it begin anew.
  const bool hosted = text::startsWithIgnoreCase(definition_.baseUrl, "https:");
  const std::uint32_t usual = hosted ? 120000 : timeouts.stallMs.value_or(600000);
  target.firstResponseLimit = net::Milliseconds(timeouts.firstResponseMs.value_or(usual));
  if (timeouts.stallMs || !request.control.deadline) {
    target.stallLimit = net::Milliseconds(timeouts.stallMs.value_or(600000));
  }

  CommandTokens::Token token;
  if (definition_.auth == ConnectionAuth::command) {
    auto obtained = tokens_ ? tokens_->obtain(definition_, request.control) : fail(Error::HelperFailed);
    if (!obtained) return fail(tokenError(obtained.error()));
    token = std::move(*obtained);
    target.credential = &token.secret;
  } else if (definition_.auth == ConnectionAuth::bearer) {
    target.credential = &request.credential->secret;
    target.credentialIsApiKey = isAnthropicKey(definition_, target.credential->view());
  }
  target.headers = TRY(buildRequestHeaders(definition_, token.headers));

  TRY(askAdmission(request));
  auto outcome = streamingExchange(target, request.readyBody ? *request.readyBody : encoded, wire_.decode,
                                   request, note);
  if (outcome && std::holds_alternative<ProviderFailure>(*outcome) && thinks(request.model.model) &&
      wireOptions(definition_, request).effortFound && refusesToThink(std::get<ProviderFailure>(*outcome))) {
    {
      const std::lock_guard lock(mutex_);
      unthinking_.insert(request.model.model);
    }
    log::trace("gateway", "event=asked_without_effort provider={} model={}", definition_.name,
               request.model.model);
    outcome = streamingExchange(target, TRY(encode(request)), wire_.decode, request, note);
  }
  if (!outcome && note.transport == TransportFailureClass::unreachable)
    note.endpoint = fmt::format("{} is not answering at {}", definition_.name, definition_.baseUrl);
  if (outcome && std::holds_alternative<ModelReply>(*outcome)) readLoadedContext(request.model.model);
  auto* refusal = outcome ? std::get_if<ProviderFailure>(&*outcome) : nullptr;
  if (definition_.auth == ConnectionAuth::command && refusal && refusal->status == 401) {
    tokens_->refuse(*ref_.digest, token.generation);
    refusal->credentialRefused = true;
  }
  return outcome;
}

}  // namespace

std::unique_ptr<ProviderBackend> configuredBackend(ConfiguredProvider provider, CommandTokens* tokens) {
  return std::make_unique<ConfiguredBackend>(std::move(provider), tokens);
}

}  // namespace tarv::providers
