/*
 * Picks the backend by the provider's kind: the built-in kinds need nothing further, while a
 * custom one is built from its connection and also gets `tokens`.
 */
#include "engine/providers/open_backend.h"

#include "engine/providers/gateway_backend.h"
#include "engine/providers/gemini_backend.h"
#include "engine/providers/subscriptions.h"

namespace tarv::providers {

Result<std::shared_ptr<ProviderBackend>> openBackend(const ProviderRef& provider,
                                                     const std::optional<ConfiguredProvider>& connection,
                                                     CommandTokens* tokens) {
  switch (provider.kind) {
    case ProviderKind::gateway:
      return gateway::makeBackend();
    case ProviderKind::codex:
      return codex::makeBackend();
    case ProviderKind::grok:
      return grok::makeBackend();
    case ProviderKind::google:
      return gemini::makeBackend();
    case ProviderKind::custom:
      // Without a connection this leaves the switch for the error below, as does a kind that no
      // case names.
      if (connection) return configuredBackend(*connection, tokens);
  }
  return fail(Error::AgentStreamProviderUnavailable);
}

}  // namespace tarv::providers
