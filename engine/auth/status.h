// What to tell the user about credentials: which are there, and how to get the one that is missing.
#pragma once

#include <optional>
#include <string>

#include "engine/auth/credentials.h"

namespace tarv {

// Without any secret.
struct CredentialStatus {
  std::optional<CredentialKind> available;  // what a run would use now
  bool expired = false;
  std::optional<std::string> team;     // of the gateway
  std::optional<std::string> missing;  // the sentence that says what to do when nothing is available
  bool gateway = false;                // which providers have a credential at all
  bool codex = false;
  bool grok = false;
  bool google = false;
};

namespace auth {

// One whole sentence; nothing when the resolution holds a credential that can be sent.
std::optional<std::string> describeMissingCredential(const CredentialRequest& request,
                                                     const CredentialResolution& resolution);

// What to do when the provider does not take the credential that it was sent.
std::string adviceAfterRefusal(CredentialKind kind, const ConfiguredProvider* connection);

// Looks without refreshing anything over the network.
CredentialStatus summarizeStatus(const CredentialRequest& request);

}  // namespace auth
}  // namespace tarv
