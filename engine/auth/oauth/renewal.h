// Gives out the token of a saved sign-in, renewed when it is due. Renewing happens under the store's lock,
// which begins by reading the file again: of many tarvs that find the same token expired, one asks for a new
// one and the others take that.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/auth/store/subscription_login.h"
#include "engine/base/credential.h"

namespace tarv {

enum class RefreshMode : std::uint8_t {
  ifNeeded,
  force,
  stored,           // as it is saved, without lock or network
  replaceRejected,  // renew unless another tarv has done so since
};

struct RenewalRequest {
  RefreshMode mode = RefreshMode::ifNeeded;
  SecretString rejected = {};  // the token that the provider did not take, for replaceRejected
  CancelToken cancel = {};
};

// Each answers nothing when nobody is signed in there. After a refusal for good the sign-in is gone, and the
// error is one of those that auth::failureForUser words; after a lost connection it stays.
namespace renewal {

// Errors: AccessDenied, ExpiredToken, InvalidClient, InvalidGrant (signed out), OAuthRequestFailed,
// InvalidOAuthResponse, OAuthSessionCleanupUncertain, those of discovery, of the store and of the network.
Result<std::optional<Credential>> tarvLogin(const RenewalRequest& request);

// Errors: CredentialRefreshRejected (signed out), ChatGptAccountChanged or GrokAccountChanged (signed out),
// CredentialRefreshPersistenceUncertain, ChatGptOAuthRequestFailed or GrokOAuthRequestFailed ...
Result<std::optional<Credential>> subscription(Subscription which, const RenewalRequest& request);

// Errors: GoogleSignInRequired (signed out), GoogleOAuthRequestFailed, GoogleClientNotConfigured ...
Result<std::optional<Credential>> google(const RenewalRequest& request);

// Whether a token is to be renewed. `due`: its time has come.
inline bool isWanted(const RenewalRequest& request, bool due, const SecretString& saved) {
  if (request.mode == RefreshMode::stored) return false;
  return due || request.mode == RefreshMode::force ||
         (request.mode == RefreshMode::replaceRejected && saved == request.rejected);
}

}  // namespace renewal
}  // namespace tarv
