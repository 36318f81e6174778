// Signs in to the maker's gateway: the user opens a page anywhere and enters a code that tarv shows.
#pragma once

#include <string>

#include "engine/auth/oauth/discovery.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/sign_in/teams.h"

namespace tarv {

class DeviceSignIn {
 public:
  // Errors: CredentialStorageUnavailable, InvalidE2EOAuthIssuer, those of discovery and of the issuer.
  static Result<DeviceSignIn> begin(const CancelToken& cancel);

  const std::string& url() const { return url_; }
  const std::string& userCode() const { return userCode_; }

  // Until the user has agreed. Errors: LoginTimedOut, AccessDenied, ExpiredToken, Cancelled ...
  Result<> awaitApproval(const CancelToken& cancel);
  // Errors: TeamRequestFailed, Cancelled.
  Result<std::vector<GatewayTeam>> loadTeams(const CancelToken& cancel) const;
  // Saves the sign-in; null: without a team. Errors: NoRefreshToken, CredentialPersistenceFailed, Cancelled.
  Result<> save(const GatewayTeam* team, const CancelToken& cancel);
  // Has the tokens revoked by and by, when the sign-in could not be completed.
  void discard() const;

 private:
  Result<> requestCode(const CancelToken& cancel);

  std::string issuer_;
  std::string clientId_;
  oauth::Endpoints endpoints_;
  std::string url_;
  std::string userCode_;
  SecretString deviceCode_;
  std::int64_t expiresIn_ = 0;  // seconds
  std::int64_t interval_ = 5;
  OAuthTokenResponse tokens_;
};

}  // namespace tarv
