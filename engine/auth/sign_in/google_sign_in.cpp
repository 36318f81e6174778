/*
 * Signs in to Google with the authorization code flow, PKCE, a nonce and DPoP. begin() opens a
 * loopback port and builds the address for the browser. finish() waits for the answer, which comes
 * from the browser or through pasteUrl(), and hands its code to redeem(), which trades it for
 * tokens, checks the account and saves it. The browser's page is held back until then, so it
 * reports the outcome of the whole sign-in. BrowserSignIn carries the state, the verifier and the
 * redirect address from the first step to the last.
 */
#include "engine/auth/sign_in/google_sign_in.h"

#include <algorithm>

#include "engine/auth/oauth/dpop.h"
#include "engine/auth/oauth/jwt.h"
#include "engine/auth/oauth/request.h"
#include "engine/auth/oauth/revocation.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/sign_in/browser_sign_in.h"
#include "engine/auth/store/addresses.h"
#include "engine/auth/store/subscription_login.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"

namespace tarv {
namespace {

constexpr std::chrono::seconds timeLimit{600};
constexpr std::string_view path = "/oauth2callback";
// Without it the account can't run models on its plan.
constexpr std::string_view geminiScope = "https://www.googleapis.com/auth/generative-language.peruserquota";

std::vector<std::string> wordsOf(std::string_view text) {
  std::vector<std::string> words;
  while (!text.empty()) {
    // Doubled spaces give empty pieces, which are dropped.
    if (const std::string_view word = text::next(text, ' '); !word.empty()) words.emplace_back(word);
  }
  return words;
}

// The account in Google's answer, but for its key.
Result<GoogleAccount> readAccount(const SecretString& body, const GoogleClient& client,
                                  const SecretString& nonce) {
  const std::int64_t now = clock::nowMs() / 1000;
  auto tokens = oauth::parseAnyTokens(body);
  if (!tokens) return fail(Error::InvalidGoogleOAuthResponse);
  json::Document document;
  const json::Field root = TRY(document.parse(body.view()));
  GoogleAccount account{.clientId = client.id, .scopes = wordsOf(tokens->scope)};
  // Users can leave out single permissions on Google's consent page, so a successful answer may
  // still lack this scope.
  if (std::ranges::find(account.scopes, geminiScope) == account.scopes.end())
    return fail(Error::GoogleScopeMissing);
  const SecretString idToken(root["id_token"].text().value_or(""));
  const auto identity = TRY(googleSignIn::checkIdToken(idToken, client.id, nonce, now));
  if (tokens->refreshToken.empty()) return fail(Error::GoogleRefreshTokenMissing);
  if (account.scopes.size() > 32) account.scopes.resize(32);
  account.subject = identity.subject;
  account.email = identity.email;
  account.refreshToken = std::move(tokens->refreshToken);
  account.accessToken = std::move(tokens->accessToken);
  account.accessTokenExpiresAt = now + tokens->expiresIn.value_or(3599);
  const auto lifetime = root["refresh_token_expires_in"].count();
  // The cap of 2^40 seconds keeps the cast and the sum in range, however large the number in the
  // answer is. Without the field the token is stored as one that doesn't expire.
  account.refreshTokenExpiresAt =
      lifetime ? now + static_cast<std::int64_t>(std::min<std::uint64_t>(*lifetime, 1ull << 40))
               : googleAccounts::neverExpires;
  return account;
}

}  // namespace

Result<googleSignIn::Identity> googleSignIn::checkIdToken(const SecretString& token,
                                                          std::string_view clientId,
                                                          const SecretString& nonce,
                                                          std::int64_t nowSeconds) {
  constexpr std::int64_t clockTolerance = 60;
  const auto claims = jwt::readClaims(token);
  if (!claims) return fail(Error::InvalidGoogleIdToken);
  const auto value = [&](std::string_view name) { return json::textMember(*claims, name); };
  const std::string_view issuer = value("iss");
  if (issuer != addresses::googleAccounts && issuer != addresses::googleAccounts.substr(8))
    return fail(Error::GoogleIdTokenInvalidIssuer);
  if (value("aud") != clientId) return fail(Error::GoogleIdTokenInvalidAudience);
  const json::Value* expiry = claims->find("exp");
  if (!expiry) return fail(Error::GoogleIdTokenExpired);
  if (!expiry->integer()) return fail(Error::InvalidGoogleIdToken);
  // Allows for a local clock that runs up to a minute fast: with an exp of 1000 the token passes
  // at 1059 and is refused from 1060 on.
  if (nowSeconds - clockTolerance >= *expiry->integer()) return fail(Error::GoogleIdTokenExpired);
  // The nonce ties the token to the request of this sign-in. An empty one is refused first, since
  // a token without a nonce would equal it.
  if (nonce.empty() || !(SecretString(value("nonce")) == nonce))
    return fail(Error::GoogleIdTokenInvalidNonce);
  if (!subscriptionLogin::isAccountId(value("sub")) || value("email").empty())
    return fail(Error::InvalidGoogleIdToken);
  return Identity{std::string(value("sub")), std::string(value("email"))};
}

// BrowserSignIn holds a mutex and can't be moved, so it lives behind a pointer; that lets a
// GoogleSignIn be returned by value.
GoogleSignIn::GoogleSignIn(GoogleClient client, std::unique_ptr<BrowserSignIn> browser)
    : client_(std::move(client)), browser_(std::move(browser)), nonce_(oauth::makeVerifier()) {}
// Defaulted here, where BrowserSignIn is a complete type, as unique_ptr needs in order to delete
// it.
GoogleSignIn::GoogleSignIn(GoogleSignIn&&) noexcept = default;
GoogleSignIn::~GoogleSignIn() = default;

Result<GoogleSignIn> GoogleSignIn::begin() {
  GoogleClient client = TRY(googleClient::load());
  TRY(signIn::checkStore(googleAccounts::names));
  const std::string endpoint =
      TRY(oauth::endpointUrl("TARV_TEST_GOOGLE_AUTH_URL", Error::InvalidE2EGoogleEndpoint,
                             std::string(addresses::googleAccounts) + "/o/oauth2/v2/auth"));
  // Port 0 takes whichever is free; the redirect address is built from the number the system gave.
  auto listener = TRY(CallbackListener::open({0}));
  GoogleSignIn signIn(std::move(client),
                      std::make_unique<BrowserSignIn>(std::move(listener), "127.0.0.1", path));
  const BrowserSignIn& browser = *signIn.browser_;
  oauth::Form query;
  query.add("client_id", signIn.client_.id)
      .add("redirect_uri", browser.redirectUri)
      .add("response_type", "code");
  query.add("scope", "openid email profile " + std::string(geminiScope));
  query.add("code_challenge", browser.challenge).add("code_challenge_method", "S256");
  // The state comes back in the redirect and the nonce in the ID token, so the two are checked at
  // different steps. With "consent" Google asks again even if the account agreed before.
  query.add("state", browser.state).add("nonce", signIn.nonce_).add("prompt", "consent");
  signIn.url_ = browser.authorizationUrl(endpoint, query);
  return signIn;
}

Result<> GoogleSignIn::pasteUrl(std::string_view line) {
  const std::string_view text = text::trim(line);
  const std::string start = browser_->redirectUri + "?";
  // The line must start with the redirect address of this very sign-in, so one with another port
  // fails here. The range from '!' to '~' keeps out spaces, control characters and whatever isn't
  // ASCII.
  const bool plausible = text.size() <= 4096 && text.starts_with(start) && !text.contains('#') &&
                         std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
  if (!plausible) return fail(Error::InvalidGoogleCallbackUrl);
  auto callback = callback::readQuery(text.substr(start.size()), browser_->state);
  // Also reported for a query with neither a code nor an error, as readQuery() gives nothing in
  // both cases.
  if (!callback) return fail(Error::GoogleOAuthStateMismatch);
  // The wait in finish() picks it up in its next round; a second paste before that replaces the
  // first.
  browser_->pasted.put(std::move(*callback));
  return {};
}

Result<std::string> GoogleSignIn::finish(const CancelToken& cancel) {
  // The ten minutes cover the wait for an answer; the exchange after it heeds the cancel token
  // alone.
  const CallControl control{.deadline = std::chrono::steady_clock::now() + timeLimit, .cancel = cancel};
  Callback callback = TRY(browser_->awaitReturn(path, {}, control));
  const Error refusal =
      callback.error == "access_denied" ? Error::GoogleAccessDenied : Error::GoogleAuthorizationFailed;
  // An error in the answer wins over a code: nothing is redeemed then.
  auto email = callback.error.empty() ? redeem(callback.code, cancel) : fail(refusal);
  // Comes after redeem(), so the success page means that the account was saved. A pasted answer
  // has no browser to tell.
  if (callback.browser) callback.browser->answer(email.has_value());
  return email;
}

Result<std::string> GoogleSignIn::redeem(const SecretString& code, const CancelToken& cancel) {
  const SecretString key = TRY(dpop::makeKey());
  oauth::Form form;
  // The verifier shows that whoever redeems the code also began the sign-in. The redirect address
  // must repeat the one from the first request.
  form.add("grant_type", "authorization_code").add("code", code).add("code_verifier", browser_->verifier);
  form.add("redirect_uri", browser_->redirectUri).add("client_id", client_.id);
  form.add("client_secret", client_.secret);
  auto answer = googleClient::requestTokens({.form = form, .dpopKey = key, .control = {.cancel = cancel}});
  if (!answer)
    return fail(answer.error() == Error::InvalidGrant ? Error::GoogleOAuthRequestFailed : answer.error());
  GoogleAccount account = TRY(readAccount(answer->body, client_, nonce_));
  // DPoP binds tokens to the key that signed the proof for their request, so the key is stored
  // with the account.
  account.dpopKey = key;
  account.dpopNonce = std::move(answer->dpopNonce);
  // Copied now because save() moves the account away: the refresh token is needed for a
  // revocation, the email for the result.
  const KeptSignOut issued{.refreshToken = account.refreshToken};
  const std::string email = account.email;
  const auto save = [&]() -> Result<> {
    TRY(checkCancelled(cancel));
    // Held from loading to saving, so that another holder of the lock can't change the accounts in
    // between and have its change overwritten.
    const auto store = TRY(auth::LockedStore::make(googleAccounts::names, cancel));
    auto loaded = googleAccounts::load(store.home());
    if (!loaded) {  // what can't be read gives way to the new sign-in; a copy stays
      log::trace("auth", "{} can't be read err={}", store.file(), errorName(loaded.error()));
      // If the damaged file can't be set aside, saving stops here and leaves it as it is.
      TRY(fs::renameEntry(store.home(), store.file(), store.home(), std::string(store.file()) + ".damaged"));
    }
    // Starts from an empty list when there is no file yet or the old one was set aside.
    GoogleAccounts accounts = loaded ? std::move(*loaded).value_or(GoogleAccounts()) : GoogleAccounts();
    TRY(accounts.put(std::move(account)));
    return googleAccounts::save(store, accounts);
  };
  const auto saved = save();
  if (saved) return email;
  log::trace("auth", "Google account not saved err={}", errorName(saved.error()));
  // Google has issued the tokens but they weren't saved, so they are queued for revocation.
  revocation::keepFirst(revocation::Queue::google, issued);
  // A cancel and a full list of accounts reach the caller as they are; other causes go to the log
  // and become one general error.
  const bool tells =
      saved.error() == Error::Cancelled || saved.error() == Error::GoogleSessionTooManyAccounts;
  return fail(tells ? saved.error() : Error::CredentialPersistenceFailed);
}

}  // namespace tarv
