// From a provider's name to the provider.
#pragma once

#include <memory>
#include <optional>

#include "engine/config/provider_config.h"
#include "engine/providers/configured_backend.h"

namespace tarv::providers {

// `connection` describes a custom one. Calls to a provider that this build does not have yet, or to a
// connection without a description, fail with AgentStreamProviderUnavailable.
std::shared_ptr<ProviderBackend> openBackend(const ProviderRef& provider,
                                             const std::optional<ConfiguredProvider>& connection = {},
                                             CommandTokens* tokens = nullptr);

}  // namespace tarv::providers
