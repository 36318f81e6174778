// What clients and authorization servers say to each other about tokens.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/auth/oauth/form.h"
#include "engine/auth/oauth/request.h"

namespace tarv {

// A token endpoint's answer.
struct OAuthTokenResponse {
  SecretString accessToken;
  SecretString refreshToken;              // may be empty
  std::optional<std::int64_t> expiresIn;  // seconds, as answered
  std::string scope;                      // may be empty
  std::string tokenType;
};

enum class ClientAuthMethod : std::uint8_t { none, clientSecretBasic, clientSecretPost };

// How a client proves to the server who it is.
struct ClientAuth {
  std::string id;
  SecretString secret = {};  // may be empty
  ClientAuthMethod method = ClientAuthMethod::none;
};

namespace oauth {

// "none", "client_secret_basic", "client_secret_post".
std::string_view clientAuthName(ClientAuthMethod method);
std::optional<ClientAuthMethod> parseClientAuth(std::string_view name);

struct TokenForm {
  enum class Kind : std::uint8_t { authorizationCode, refresh, revocation };
  Kind kind;
  SecretString value;        // the code, the refresh token, or the token to revoke
  SecretString second = {};  // the code's verifier, or the kind of the token to revoke
  std::string redirectUri = {};
};

// The whole body of a request for or about tokens. `resource` is the server that they are for; may be empty.
void writeTokenForm(Form& form, const TokenForm& token, std::string_view resource, const ClientAuth& client);
// The Authorization header; empty unless the method is client_secret_basic.
SecretString basicAuthHeader(const ClientAuth& client);

// The type must be "Bearer" in any case. Error: InvalidOAuthResponse.
Result<OAuthTokenResponse> parseTokenResponse(const SecretString& body);
// The same from servers that leave out the type.
Result<OAuthTokenResponse> parseAnyTokens(const SecretString& body);
// When the token expires, in milliseconds since 1970: as the server said, else as the token itself does, else
// an hour from now.
std::int64_t expiryOf(const SecretString& accessToken, std::optional<std::int64_t> expiresIn);

// What an error body says: AuthorizationPending, SlowDown, AccessDenied, ExpiredToken, InvalidClient,
// InvalidGrant; else OAuthRequestFailed.
Error classifyErrorBody(const SecretString& body);
// The body of a good answer. Errors: those of exchange and classifyErrorBody.
Result<SecretString> postForm(const std::string& url, const Form& form, const CallControl& control);

enum class TokenHint : std::uint8_t { none, refreshToken, accessToken };
Result<> revokeToken(const std::string& url, std::string_view clientId, const SecretString& token,
                     TokenHint hint, const CallControl& control);

// 32 random bytes in 43 letters: a code verifier, a state, a nonce.
SecretString makeVerifier();
std::string makeChallenge(const SecretString& verifier);

}  // namespace oauth
}  // namespace tarv
