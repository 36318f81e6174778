// Whether a credential that was found may serve the provider that a run has chosen.
#pragma once

#include "engine/auth/credentials.h"

namespace tarv::auth {

// What the host manages serves every provider.
bool fitsProvider(CredentialKind kind, ProviderKind provider);

// Of the right kind, complete, and not expired at `nowMs`.
bool isUsable(const Credential& credential, ProviderKind provider, std::int64_t nowMs);

// What a failure to read or to renew a credential means for the user: an error that
// connections::runFailureText has a sentence for, or None when signing in again is all there is to do.
Error failureForUser(CredentialKind kind, Error error);

// The credential that may be used now; nothing when the user has to sign in or to set a key.
// Errors: Cancelled, and those of failureForUser.
Result<std::optional<Credential>> checkCredential(ProviderKind provider, CredentialResolution found);

}  // namespace tarv::auth
