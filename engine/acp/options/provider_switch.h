// Moves a session to another provider.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// Changes nothing before the provider has shown that it can serve the session. Without a model, the saved one
// or the first that the provider lists.
std::expected<void, RpcError> switchProvider(AcpServer& server, const ProviderRef& provider,
                                             const std::optional<std::string>& model);

}  // namespace tarv::acp
