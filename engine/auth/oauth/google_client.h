// tarv as a client of Google's sign-in, and its requests for tokens, each signed with the account's key.
#pragma once

#include <functional>
#include <string>

#include "engine/auth/oauth/form.h"
#include "engine/base/call_control.h"

namespace tarv {

struct GoogleClient {
  std::string id;
  SecretString secret;
};

namespace googleClient {

// Errors: GoogleClientNotConfigured (this build has no secret), InvalidE2EGoogleEndpoint.
Result<GoogleClient> load();

struct TokenRequest {
  const oauth::Form& form;
  const SecretString& dpopKey;
  std::string dpopNonce;  // may be empty
  CallControl control;
  std::function<void()> beforeEach = [] {};
};

struct TokenAnswer {
  SecretString body;
  std::string dpopNonce;  // for the next proof; may be empty
};

// Asks again where Google wants a nonce in the proof, or finds our clock wrong. Errors: InvalidGrant (the
// sign-in is over), GoogleOAuthRequestFailed, Cancelled, InvalidDpopKey ...
Result<TokenAnswer> requestTokens(TokenRequest request);

// Seconds since 1970 of "Sun, 06 Nov 1994 08:49:37 GMT"; nothing for other texts.
std::optional<std::int64_t> parseHttpDate(std::string_view text);

}  // namespace googleClient
}  // namespace tarv
