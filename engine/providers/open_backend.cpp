#include "engine/providers/open_backend.h"

#include "engine/providers/gateway_backend.h"

namespace tarv::providers {
namespace {

// LATER: Codex, Grok and Google have their own backends.
class UnavailableBackend final : public ProviderBackend {
 public:
  explicit UnavailableBackend(ProviderRef provider) : provider_(std::move(provider)) {}

  const ProviderRef& provider() const override { return provider_; }
  Result<std::string> encode(const ModelCallRequest&) const override {
    return fail(Error::AgentStreamProviderUnavailable);
  }
  ModelCallOutcome call(const ModelCallRequest&, CallFailureNote&) override {
    return fail(Error::AgentStreamProviderUnavailable);
  }
  Result<std::optional<std::string>> filterReplay(const ProviderReplay&, const std::vector<ToolCall>&, bool,
                                                  bool) const override {
    return std::nullopt;
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(const ModelListRequest&) override {
    return std::unexpected(ModelListFailure());
  }
  std::optional<std::chrono::milliseconds> listAge() const override { return std::nullopt; }
  ModelCapabilities capabilities(std::string_view) const override { return {}; }
  std::string_view titleModel() const override { return {}; }

 private:
  const ProviderRef provider_;
};

}  // namespace

std::shared_ptr<ProviderBackend> openBackend(const ProviderRef& provider,
                                             const std::optional<ConfiguredProvider>& connection,
                                             CommandTokens* tokens) {
  if (provider.kind == ProviderKind::gateway) return gateway::makeBackend();
  if (provider.kind == ProviderKind::custom && connection) return configuredBackend(*connection, tokens);
  return std::make_shared<UnavailableBackend>(provider);
}

}  // namespace tarv::providers
