// Takes an API key from the person at the terminal.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/provider_ref.h"
#include "engine/commands/command.h"

namespace tarv::login {

// For the gateway or Google: read without echo, shown to the provider, then kept in a private file. Answers
// whether it was; the user has been told. Errors: Cancelled, TerminalHungUp, TerminalInputClosed, those of
// the output.
Result<bool> enterApiKey(const CommandCall& call, ProviderKind provider, const CancelToken& cancel);

}  // namespace tarv::login
