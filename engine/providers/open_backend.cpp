#include "engine/providers/open_backend.h"

#include "engine/providers/gateway_backend.h"

namespace tarv::providers {

// LATER: Codex, Grok and Google have their own backends.
Result<std::shared_ptr<ProviderBackend>> openBackend(const ProviderRef& provider,
                                                     const std::optional<ConfiguredProvider>& connection,
                                                     CommandTokens* tokens) {
  if (provider.kind == ProviderKind::gateway) return gateway::makeBackend();
  if (provider.kind == ProviderKind::custom && connection) return configuredBackend(*connection, tokens);
  return fail(Error::AgentStreamProviderUnavailable);
}

}  // namespace tarv::providers
