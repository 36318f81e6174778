/*
 * Builds the forms and headers that clients send to token endpoints, and turns the answers into
 * tokens or errors. writeTokenForm and basicAuthHeader belong together: for one client, the secret
 * goes either into the form or into the header. Answers are read strictly, so a malformed field
 * fails the whole answer instead of being dropped. postForm joins sending with the reading of
 * error bodies, and revokeToken is built on it.
 */
#include "engine/auth/oauth/token.h"

#include "engine/auth/oauth/jwt.h"
#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "native/random.h"

namespace tarv::oauth {
namespace {

// In the order of ClientAuthMethod: the enum's value is the index here, in both directions. A
// method added to one must be added to the other at the same place.
constexpr std::string_view methods[] = {"none", "client_secret_basic", "client_secret_post"};

// A text that may be left out or null, but not empty or of another type.
bool readOptional(json::Field field, auto& value) {
  if (!field.given()) return true;
  const auto text = field.text();
  if (!text || text->empty()) return false;
  value = std::remove_cvref_t<decltype(value)>(*text);
  return true;
}

}  // namespace

std::string_view clientAuthName(ClientAuthMethod method) {
  return methods[static_cast<std::size_t>(method)];
}

std::optional<ClientAuthMethod> parseClientAuth(std::string_view name) {
  const auto found = std::ranges::find(methods, name);
  if (found == std::end(methods)) return {};
  return static_cast<ClientAuthMethod>(found - std::begin(methods));
}

void writeTokenForm(Form& form, const TokenForm& token, std::string_view resource, const ClientAuth& client) {
  switch (token.kind) {
    case TokenForm::Kind::authorizationCode:
      form.add("grant_type", "authorization_code").add("code", token.value);
      form.add("redirect_uri", token.redirectUri).add("code_verifier", token.second);
      break;
    case TokenForm::Kind::refresh:
      form.add("grant_type", "refresh_token").add("refresh_token", token.value);
      break;
    case TokenForm::Kind::revocation:
      form.add("token", token.value).add("token_type_hint", token.second);
      break;
  }
  // A revocation never names the resource, even if the caller passes one.
  if (!resource.empty() && token.kind != TokenForm::Kind::revocation) form.add("resource", resource);
  // With client_secret_basic the id and the secret travel in the header alone, so a caller that
  // forgets basicAuthHeader sends a form without any client. With `none` the form carries just the
  // id.
  if (client.method == ClientAuthMethod::clientSecretBasic) return;
  form.add("client_id", client.id);
  if (client.method == ClientAuthMethod::clientSecretPost) form.add("client_secret", client.secret);
}

SecretString basicAuthHeader(const ClientAuth& client) {
  if (client.method != ClientAuthMethod::clientSecretBasic) return {};
  std::string pair;
  // Each part is encoded before they are joined, so that a colon inside the id can't be taken for
  // the one that separates it from the secret.
  url::percentEncode(pair, client.id);
  pair += ':';
  url::percentEncode(pair, client.secret.view());
  std::string header = "Basic " + base64::encode(pair);
  // `pair` held the secret in an ordinary string, whose memory would keep it after being freed.
  SecretString::wipe(pair);
  return SecretString(std::move(header));
}

// A missing token_type arrives here as an empty text and fails the comparison; parseAnyTokens
// alone lets it pass.
Result<OAuthTokenResponse> parseTokenResponse(const SecretString& body) {
  OAuthTokenResponse tokens = TRY(parseAnyTokens(body));
  if (!text::equalsIgnoreCase(tokens.tokenType, "bearer")) return fail(Error::InvalidOAuthResponse);
  return tokens;
}

Result<OAuthTokenResponse> parseAnyTokens(const SecretString& body) {
  json::Document document;
  const auto root = document.parse(body.view());
  const auto invalid = fail(Error::InvalidOAuthResponse);
  if (!root) return invalid;
  OAuthTokenResponse tokens{.tokenType = std::string((*root)["token_type"].text().value_or(""))};
  // readOptional accepts an absent access_token, hence the extra check that makes it required. A
  // refresh_token of null passes as absent, while "" makes the whole answer invalid.
  if (!readOptional((*root)["scope"], tokens.scope) ||
      !readOptional((*root)["refresh_token"], tokens.refreshToken) ||
      !readOptional((*root)["access_token"], tokens.accessToken) || tokens.accessToken.empty())
    return invalid;
  if (const json::Field expiry = (*root)["expires_in"]; expiry.given()) {
    tokens.expiresIn = expiry.value().integer();
    // Zero, a negative number or anything that is not an integer is refused. Only an absent or
    // null expires_in leaves the lifetime open, for expiryOf to settle.
    if (!tokens.expiresIn || *tokens.expiresIn <= 0) return invalid;
  }
  return tokens;
}

// The server's word comes first: 3600 gives now plus 3,600,000 ms, even if the token itself says
// otherwise. The upper bound of 2^40 seconds keeps the multiplication by 1000 near 1.1e15, far
// inside 64 bits. A time read from the token is returned as it is, without these bounds.
std::int64_t expiryOf(const SecretString& accessToken, std::optional<std::int64_t> expiresIn) {
  constexpr std::int64_t longest = 1ll << 40, hour = 3600;
  if (!expiresIn) {
    if (const auto told = jwt::expiry(accessToken)) return *told;
  }
  return clock::nowMs() + std::clamp<std::int64_t>(expiresIn.value_or(hour), 1, longest) * 1000;
}

Error classifyErrorBody(const SecretString& body) {
  constexpr std::pair<std::string_view, Error> known[] = {
      {"authorization_pending", Error::AuthorizationPending},
      {"slow_down", Error::SlowDown},
      {"access_denied", Error::AccessDenied},
      {"expired_token", Error::ExpiredToken},
      {"invalid_client", Error::InvalidClient},
      {"invalid_grant", Error::InvalidGrant},
  };
  json::Document document;
  const auto root = document.parse(body.view());
  // A body that can't be parsed, or has no error text, becomes an empty word, which matches no
  // entry and ends as OAuthRequestFailed.
  const std::string_view word = root ? (*root)["error"].text().value_or("") : "";
  for (const auto& [name, error] : known) {
    if (word == name) return error;
  }
  return Error::OAuthRequestFailed;
}

Result<SecretString> postForm(const std::string& url, const Form& form, const CallControl& control) {
  Response answer = TRY(exchange({.url = url, .kind = Body::form, .body = form.text(), .control = control}));
  if (answer.ok()) return std::move(answer.body);
  // The body of a redirect is not searched for an error word, so a 302 from something in between
  // can't pass for invalid_grant.
  const bool redirect = answer.status >= 300 && answer.status <= 399;
  return fail(redirect ? Error::OAuthRequestFailed : classifyErrorBody(answer.body));
}

// Names the client by its id alone, without a secret. Any 2xx counts as revoked, and the answer's
// body is ignored.
Result<> revokeToken(const std::string& url, std::string_view clientId, const SecretString& token,
                     TokenHint hint, const CallControl& control) {
  Form form;
  form.add("client_id", clientId).add("token", token);
  if (hint != TokenHint::none)
    form.add("token_type_hint", hint == TokenHint::refreshToken ? "refresh_token" : "access_token");
  TRY(postForm(url, form, control));
  return {};
}

// 256 bits at 6 bits a letter make 42.7, thus 43 letters without padding.
SecretString makeVerifier() {
  std::array<unsigned char, 32> bytes;
  native::randomBytes(bytes);
  return SecretString(
      base64::encodeUrl(std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())));
}

// Hashes the verifier's letters, not the random bytes behind them, because the letters are what
// the server later receives as code_verifier and hashes for comparison.
std::string makeChallenge(const SecretString& verifier) {
  const digest::Bytes32 hash = digest::sha256(verifier.view());
  return base64::encodeUrl(std::string_view(reinterpret_cast<const char*>(hash.data()), hash.size()));
}

}  // namespace tarv::oauth
