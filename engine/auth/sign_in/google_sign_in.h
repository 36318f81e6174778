// Signs in to a Google account for its AI Ultra plan, in the browser.
#pragma once

#include <memory>
#include <string>

#include "engine/auth/oauth/google_client.h"
#include "engine/auth/store/google_accounts.h"

namespace tarv {

struct BrowserSignIn;

class GoogleSignIn {
 public:
  // Errors: GoogleClientNotConfigured, CredentialStorageUnavailable, InvalidE2EGoogleEndpoint.
  static Result<GoogleSignIn> begin();
  GoogleSignIn(GoogleSignIn&&) noexcept;
  ~GoogleSignIn();

  const std::string& url() const { return url_; }

  // The address at which the browser got stuck, when it can't reach this machine; from any thread.
  // Errors: InvalidGoogleCallbackUrl, GoogleOAuthStateMismatch.
  Result<> pasteUrl(std::string_view line);

  // Waits for the browser, and saves the account as the one in use: its e-mail address. Errors: Cancelled,
  // LoginTimedOut, GoogleAccessDenied (the user declined), GoogleScopeMissing, CredentialPersistenceFailed
  // ...
  Result<std::string> finish(const CancelToken& cancel);

 private:
  GoogleSignIn(GoogleClient client, std::unique_ptr<BrowserSignIn> browser);
  Result<std::string> redeem(const SecretString& code, const CancelToken& cancel);

  GoogleClient client_;
  std::unique_ptr<BrowserSignIn> browser_;
  SecretString nonce_;
  std::string url_;
};

namespace googleSignIn {

struct Identity {
  std::string subject;
  std::string email;
};
// Whose the id token is; it came straight from Google, so its signature is not checked.
// Errors: InvalidGoogleIdToken, GoogleIdTokenInvalidIssuer, GoogleIdTokenInvalidAudience,
// GoogleIdTokenExpired, GoogleIdTokenInvalidNonce.
Result<Identity> checkIdToken(const SecretString& token, std::string_view clientId, const SecretString& nonce,
                              std::int64_t nowSeconds);

}  // namespace googleSignIn

}  // namespace tarv
