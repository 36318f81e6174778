// Before and after sign-ins and sign-outs: tokens given up earlier that their provider has not yet revoked.
#pragma once

#include "engine/auth/oauth/revocation.h"
#include "engine/commands/command.h"

namespace tarv::login {

// Sends them, and tells the user of those that were lost on the way.
Result<> revokeEarlierSignOuts(const CommandCall& call, ProviderKind provider, const CancelToken& cancel);
Result<> revokeEarlierSignOuts(output::Sink& err, revocation::Queue queue, const CancelToken& cancel);

}  // namespace tarv::login
