// From a provider's name to the provider.
#pragma once

#include <memory>
#include <optional>

#include "engine/config/connections/provider_config.h"
#include "engine/providers/configured_backend.h"

namespace tarv::providers {

// `connection` describes a custom one; without it the error is AgentStreamProviderUnavailable.
Result<std::shared_ptr<ProviderBackend>> openBackend(const ProviderRef& provider,
                                                     const std::optional<ConfiguredProvider>& connection = {},
                                                     CommandTokens* tokens = nullptr);

}  // namespace tarv::providers
