// Which credential a run uses for its provider, and when there is none, why.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/auth/oauth/renewal.h"
#include "engine/auth/store/stored_key.h"
#include "engine/base/credential.h"
#include "engine/config/connections/provider_config.h"

namespace tarv {

struct CredentialRequest {
  ProviderRef provider;
  const ConfiguredProvider* connection = nullptr;  // the custom connection that the provider names
  std::optional<CredentialKind> selected;          // the user's choice; nothing: the sources in their order
  bool allowRefresh = true;                        // over the network
  CancelToken cancel = {};
};

struct CredentialResolution {
  enum class Source : std::uint8_t { notInvolved, missing, unreadable };
  struct Failure {
    Error error;
    CredentialKind kind;
  };

  std::optional<Credential> credential;
  std::optional<Failure> failure;  // of the last source that could not be read
  Source storedKey = Source::notInvolved;
  Source savedLogin = Source::notInvolved;
};

namespace auth {

// "tarv login", "AI_GATEWAY_API_KEY": where a credential comes from, for the user.
std::string_view credentialLabel(CredentialKind kind);
// Whether it comes from a sign-in, which tarv renews by itself.
bool isSignIn(CredentialKind kind);

// Reads the environment and the files afresh each time, so that a sign-in elsewhere counts at once. A
// connection without authorisation, or one whose command gives the token later, has a credential with an
// empty secret. Error: Cancelled.
Result<CredentialResolution> resolveCredential(const CredentialRequest& request);

// A fresh secret of the same account for a run whose credential is due, or was refused; nothing when there is
// none, or this kind can't be renewed. Errors: GoogleAccountChanged or ChatGptAccountChanged when another
// account is signed in by now, and those of renewal.h.
Result<std::optional<Credential>> renewCredential(const Credential& used, const RenewalRequest& request);

// Whether a source has something to offer; nothing secret is kept.
Presence probeSource(CredentialKind kind);

}  // namespace auth
}  // namespace tarv
