// Which model, provider, credential and speed a session works with.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// For a session that is about to be opened in that folder. `stored` is what it ran with last.
std::expected<LoadedSettings, RpcError> settingsFor(AcpServer& server, const std::string& workspace,
                                                    const std::optional<SessionBinding>& stored);

// Before each prompt: the credential as it is now. Refuses where the user has to sign in first.
std::expected<void, RpcError> checkSignIn(AcpSession& session);

// How to get at the provider's models.
std::string_view signInAdvice(ProviderKind provider);

// Stores the choice with the session first; the session works with it when that succeeded.
Result<> changeBinding(AcpSession& session, const SessionBinding& next);

}  // namespace tarv::acp
