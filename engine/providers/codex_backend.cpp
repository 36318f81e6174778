#include "engine/providers/model_request.h"
#include "engine/providers/responses.h"
#include "engine/providers/subscription_backend.h"
#include "engine/providers/subscriptions.h"

#ifndef TARV_CHATGPT_BACKEND
#define TARV_CHATGPT_BACKEND "https://chatgpt.com/backend-api"
#endif

namespace tarv::codex {
namespace {

using namespace providers;

constexpr std::size_t maxList = 4 << 20;

class Backend final : public SubscriptionBackend {
 public:
  Backend() : SubscriptionBackend(ProviderKind::codex) {}

  Result<std::string> encode(const ModelCallRequest& request) const override {
    return codex::encodeRequest(request);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override;
  std::string_view titleModel() const override { return "gpt-5.6-luna"; }

 private:
  Result<> check(const Credential* credential) const override {
    if (!credential || credential->kind != CredentialKind::chatgptSubscription)
      return fail(Error::CodexSubscriptionCredentialRequired);
    return credential->accountId ? Result<>() : fail(Error::InvalidChatGptSubscriptionAccount);
  }
  Result<StreamTarget> target(const ModelCallRequest& request, const Credential* credential) const override;
  StreamDecoder decoder() const override { return openaiResponses::decodeStream; }
};

Result<StreamTarget> Backend::target(const ModelCallRequest& request, const Credential* credential) const {
  StreamTarget target{
      .name = "codex",
      .url = TRY(testableUrl("TARV_TEST_OPENAI_CODEX_RESPONSES_URL", TARV_CHATGPT_BACKEND "/codex/responses",
                             Error::InvalidE2EOpenAICodexEndpoint))};
  const auto add = [&target](std::string_view name, std::string_view value) {
    if (!value.empty()) target.headers.emplace_back(name, value);
  };
  if (credential) add("chatgpt-account-id", *credential->accountId);
  add("originator", "tarv");
  add("OpenAI-Beta", "responses=experimental");
  add("session-id", request.sessionId);
  add("x-client-request-id", request.sessionId);
  return target;
}

std::expected<std::vector<ModelEntry>, ModelListFailure> Backend::listModels(
    const ModelListRequest& request) {
  const Credential* credential = request.credential && !request.hostManaged ? &*request.credential : nullptr;
  if (!request.hostManaged && !check(credential)) return std::unexpected(listFailure(401));
  auto url = testableUrl("TARV_TEST_OPENAI_CODEX_MODELS_URL", TARV_CHATGPT_BACKEND "/codex/models",
                         Error::InvalidE2ECodexModelsEndpoint);
  if (!url) return std::unexpected(listFailure(url.error()));
  const std::string_view separator = url->contains('?') ? "&" : "?";
  net::Request http{.url = std::move(*url)};
  if (credential) {
    http.url += separator;
    http.url += "client_version=0.175.0";
    http.headers.emplace_back("Authorization", net::bearer(credential->secret));
    http.headers.emplace_back("chatgpt-account-id", std::string_view(*credential->accountId));
  }
  http.headers.emplace_back("originator", std::string_view("tarv"));
  http.headers.emplace_back("accept", std::string_view("application/json"));
  const auto body = requestModels(std::move(http), maxList, request.control);
  if (!body) return std::unexpected(body.error());
  auto models = parseModelList(*body);
  if (!models) return std::unexpected(unreadableList());
  return std::move(*models);
}

std::optional<ModelEntry> readModel(const json::Value& model) {
  const json::Value* offered = model.find("supported_in_api");
  const bool listed = json::textMember(model, "visibility") == "list";
  if (!listed || !offered || offered->boolean() != true) return std::nullopt;
  ModelEntry entry{.id = std::string(json::textMember(model, "slug"))};
  entry.reasoningEfforts = readEfforts(model.find("supported_reasoning_levels"), "effort");
  const json::Value* window = model.find("context_window");
  const auto tokens = window ? window->unsignedInteger().value_or(0) : 0;
  if (tokens <= 0xffffffff) entry.contextWindow = static_cast<std::uint32_t>(tokens);
  entry.supports.vision = holdsText(model.find("input_modalities"), "image");
  entry.supports.fileInput = entry.supports.vision;
  entry.supports.fast = holdsText(model.find("additional_speed_tiers"), "fast");
  return entry;
}

}  // namespace

Result<std::vector<ModelEntry>> parseModelList(std::string_view body) {
  return readModels(body, "models", readModel, Error::InvalidCodexModelCatalog);
}

std::unique_ptr<ProviderBackend> makeBackend() {
  return std::make_unique<Backend>();
}

}  // namespace tarv::codex
