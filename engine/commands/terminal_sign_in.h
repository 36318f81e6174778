// A sign-in as the person at the terminal sees it: an address to open, a wait, and the end.
#pragma once

#include <string>

#include "engine/auth/store/subscription_login.h"
#include "engine/base/cancel.h"
#include "engine/commands/command.h"

namespace tarv::login {

// Each returns when the sign-in is saved. Errors are those of engine/auth/sign_in; failureText words them.
Result<> signInToGateway(const CommandCall& call, const CancelToken& cancel);
Result<> signInToSubscription(const CommandCall& call, Subscription which, const CancelToken& cancel);
// The account's e-mail address.
Result<std::string> signInToGoogle(const CommandCall& call, const CancelToken& cancel);

// "authorization expired; run tarv login again"
std::string failureText(ProviderKind provider, Error error);

}  // namespace tarv::login
