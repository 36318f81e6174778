// Which credential a run uses for its provider, and when there is none, why.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/auth/stored_key.h"
#include "engine/base/credential.h"
#include "engine/config/provider_config.h"

namespace tarv {

struct CredentialRequest {
  ProviderRef provider;
  const ConfiguredProvider* connection = nullptr;  // the custom connection that the provider names
  std::optional<CredentialKind> selected;          // the user's choice; nothing: the sources in their order
  bool allowRefresh = true;                        // over the network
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

// Whether a source has something to offer; nothing secret is kept.
Presence probeSource(CredentialKind kind);

}  // namespace auth
}  // namespace tarv
