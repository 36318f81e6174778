#include "engine/providers/configured_backend.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"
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

class ConfiguredBackend final : public ProviderBackend {
 public:
  ConfiguredBackend(ConfiguredProvider definition, CommandTokens* tokens)
      : definition_(std::move(definition)), tokens_(tokens), wire_(wireOf(definition_.protocol)) {
    ref_ = {ProviderKind::custom, definition_.name, connections::configuredProviderDigest(definition_)};
  }

  const ProviderRef& provider() const override { return ref_; }
  Result<std::string> encode(const ModelCallRequest& request) const override {
    return wire_.encode(request, wireOptions(definition_, request));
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
  std::string_view titleModel() const override {
    return definition_.titleModel ? std::string_view(*definition_.titleModel) : std::string_view();
  }

 private:
  Result<> checkCredential(const ModelCallRequest& request) const;

  const ConfiguredProvider definition_;
  CommandTokens* const tokens_;
  const Wire& wire_;
  ProviderRef ref_;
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
  if (!outcome && note.transport == TransportFailureClass::unreachable)
    note.endpoint = fmt::format("{} is not answering at {}", definition_.name, definition_.baseUrl);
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
