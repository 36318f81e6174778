#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/providers/model_request.h"
#include "engine/providers/responses.h"
#include "engine/providers/subscription_backend.h"
#include "engine/providers/subscriptions.h"

#ifndef TARV_GROK_PROXY
#define TARV_GROK_PROXY "https://cli-chat-proxy.grok.com"
#endif
#ifndef TARV_XAI_API
#define TARV_XAI_API "https://api.x.ai"
#endif

namespace tarv::grok {
namespace {

using namespace providers;

constexpr std::size_t maxList = 1 << 20;
constexpr std::string_view clientVersion = "1.0.106";

class Backend final : public SubscriptionBackend {
 public:
  Backend() : SubscriptionBackend(ProviderKind::grok) {}

  Result<std::string> encode(const ModelCallRequest& request) const override {
    return grok::encodeRequest(request);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override;
  std::string_view titleModel() const override { return "grok-4.5"; }

 private:
  Result<> check(const Credential* credential) const override {
    if (!credential || credential->kind != CredentialKind::grokSubscription)
      return fail(Error::GrokSubscriptionCredentialRequired);
    return credential->accountId ? Result<>() : fail(Error::GrokSubscriptionAccountRequired);
  }
  Result<StreamTarget> target(const ModelCallRequest& request, const Credential* credential) const override;
  StreamDecoder decoder() const override { return openaiResponses::decodeStream; }
};

Result<StreamTarget> Backend::target(const ModelCallRequest& request, const Credential* credential) const {
  StreamTarget target{
      .name = "grok",
      .url = TRY(testableUrl("TARV_TEST_XAI_GROK_RESPONSES_URL", TARV_GROK_PROXY "/v1/responses",
                             Error::InvalidE2EXaiGrokEndpoint))};
  const auto add = [&target](std::string_view name, std::string_view value) {
    if (!value.empty()) target.headers.emplace_back(name, value);
  };
  if (credential) {
    add("X-XAI-Token-Auth", "xai-grok-cli");
    add("x-authenticateresponse", "authenticate-response");
    add("x-grok-client-version", clientVersion);
  }
  add("x-grok-client-identifier", "tarv");
  add("x-grok-model-override", request.model.model);
  if (credential) add("x-grok-user-id", *credential->accountId);
  add("x-grok-conv-id", request.sessionId);
  return target;
}

// Without this list every model counts as one that reads no images.
std::string requestModalities(std::string url, const Credential* credential, const CallControl& control) {
  net::Request http{.url = std::move(url)};
  http.headers.emplace_back("accept", std::string_view("application/json"));
  if (credential) http.headers.emplace_back("Authorization", net::bearer(credential->secret));
  auto body = requestModels(std::move(http), maxList, control);
  if (body) return std::move(*body);
  log::trace("catalog", "event=grok_modalities_missing status={}", body.error().status.value_or(0));
  return {};
}

std::expected<std::vector<ModelEntry>, ModelListFailure> Backend::listModels(
    const ModelListRequest& request) {
  const Credential* credential = request.credential && !request.hostManaged ? &*request.credential : nullptr;
  if (!request.hostManaged && !check(credential)) return std::unexpected(listFailure(401));
  auto url = testableUrl("TARV_TEST_XAI_GROK_MODELS_URL", TARV_GROK_PROXY "/v1/models",
                         Error::InvalidE2EGrokModelsEndpoint);
  if (!url) return std::unexpected(listFailure(url.error()));
  auto modalitiesUrl = testableUrl("TARV_TEST_XAI_GROK_MODALITIES_URL", TARV_XAI_API "/v1/language-models",
                                   Error::InvalidE2EGrokModalitiesEndpoint);
  if (!modalitiesUrl) return std::unexpected(listFailure(modalitiesUrl.error()));

  net::Request http{.url = std::move(*url)};
  const auto add = [&http](std::string_view name, std::string_view value) {
    http.headers.emplace_back(name, value);
  };
  add("accept", "application/json");
  if (credential) {
    http.headers.emplace_back("Authorization", net::bearer(credential->secret));
    add("X-XAI-Token-Auth", "xai-grok-cli");
    add("x-userid", *credential->accountId);
    add("x-grok-client-version", clientVersion);
    add("x-grok-client-identifier", "tarv");
  }
  CallControl control = request.control;  // one limit for both
  const net::Instant limit = std::chrono::steady_clock::now() + std::chrono::seconds(30);
  control.deadline = std::min(limit, control.deadline.value_or(limit));
  const auto body = requestModels(std::move(http), maxList, control);
  if (!body) return std::unexpected(body.error());
  const std::string modalities = requestModalities(std::move(*modalitiesUrl), credential, control);
  if (control.cancel.cancelled()) return std::unexpected(listFailure(Error::Cancelled));
  auto models = parseModelList(*body, modalities);
  if (!models) return std::unexpected(unreadableList());
  return std::move(*models);
}

std::uint32_t tokens(const json::Value* value) {
  const auto count = value ? value->unsignedInteger().value_or(0) : 0;
  return count <= 0xffffffff ? static_cast<std::uint32_t>(count) : 0;
}

bool readsImages(const json::Value* published, std::string_view id) {
  if (!published || !published->array()) return false;
  const auto model = std::ranges::find_if(
      *published->array(), [id](const json::Value& value) { return json::textMember(value, "id") == id; });
  return model != published->array()->end() && holdsText(model->find("input_modalities"), "image");
}

}  // namespace

Result<std::vector<ModelEntry>> parseModelList(std::string_view body, std::string_view modalities) {
  const auto published = json::parseObject(modalities);
  const auto read = [&](const json::Value& model) -> std::optional<ModelEntry> {
    if (json::textMember(model, "api_backend") != "responses") return std::nullopt;
    ModelEntry entry{.id = std::string(json::textMember(model, "model"))};
    entry.reasoningEfforts = readEfforts(model.find("reasoning_efforts"), "value");
    entry.contextWindow = tokens(model.find("context_window"));
    entry.maxOutputTokens = tokens(model.find("max_completion_tokens"));
    entry.supports.vision = readsImages(published ? published->find("models") : nullptr, entry.id);
    entry.supports.fileInput = entry.supports.vision;
    entry.supports.fast = true;
    return entry;
  };
  return readModels(body, "data", read, Error::InvalidGrokModelCatalog);
}

std::unique_ptr<ProviderBackend> makeBackend() {
  return std::make_unique<Backend>();
}

}  // namespace tarv::grok
