// What a custom connection's definition says about its models and requests.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "engine/config/connections/model_entry.h"
#include "engine/config/connections/provider_config.h"
#include "engine/net/http.h"
#include "engine/providers/wire.h"

namespace tarv::providers {

// The model's own description, filled up from the connection's defaults; nothing when there is neither.
std::optional<ModelSpec> lookupModelSpec(const ConfiguredProvider& provider, std::string_view model);
ModelEntry modelEntry(const ModelSpec& spec);
ModelCapabilities modelCapabilities(const ConfiguredProvider& provider, std::string_view model);
// `thinks` false: nothing about reasoning.
WireOptions wireOptions(const ConfiguredProvider& provider, const ModelCallRequest& request,
                        bool thinks = true);

// At most 16384 printable bytes without a blank: anything else can't be a key in a header.
bool isUsableKey(std::string_view key);
// Anthropic takes its keys as "x-api-key" only, never as bearer tokens.
bool isAnthropicKey(const ConfiguredProvider& provider, std::string_view key);

// The headers of every request: those of the definition, whose values stand in the environment, and `extra`
// where it names others. Errors: MissingConfiguredProviderHeader, InvalidConfiguredProviderHeader.
Result<std::vector<net::Header>> buildRequestHeaders(const ConfiguredProvider& provider,
                                                     const std::vector<net::Header>& extra = {});

}  // namespace tarv::providers
