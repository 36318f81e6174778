// Custom connections: providers that the user described in the settings, over one of three wire forms.
#pragma once

#include <memory>

#include "engine/config/connections/command_tokens.h"
#include "engine/providers/backend.h"

namespace tarv::providers {

// `tokens` may be null where no connection has a helper command.
std::unique_ptr<ProviderBackend> configuredBackend(ConfiguredProvider provider, CommandTokens* tokens);

}  // namespace tarv::providers
