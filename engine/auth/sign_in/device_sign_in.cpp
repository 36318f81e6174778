/*
 * Runs the OAuth device flow: begin() gets a code for the user, awaitApproval() polls the token
 * endpoint until the user agrees, and save() writes the login to the locked store. The steps share
 * the issuer, the client id and the tokens, so they must run in that order; loadTeams() fits
 * between the last two, as it needs the access token. When tokens were issued but the sign-in ends
 * unsaved, discard() queues them for revocation. awaitApproval() does so itself on a late cancel;
 * after a failed save() it is up to the caller.
 */
#include "engine/auth/sign_in/device_sign_in.h"

#include "engine/auth/oauth/revocation.h"
#include "engine/auth/sign_in/browser_sign_in.h"
#include "engine/auth/store/addresses.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

constexpr std::string_view builtInClient = "cl_Wm4kRt8sQx2nVb6yLc1dHf9gJp3eTa7u";
constexpr std::string_view scope = "openid offline_access";

Result<std::string> findIssuer() {
  const auto test = env::get("TARV_TEST_OAUTH_ISSUER_URL");
  if (!test) return std::string(addresses::signIn);
  std::string issuer(*test);
  while (issuer.ends_with('/')) issuer.pop_back();
  // An override that is no loopback address is an error; it doesn't fall back to the built-in
  // issuer.
  if (!oauth::isLoopbackUrl(issuer, true)) return fail(Error::InvalidE2EOAuthIssuer);
  return issuer;
}

// A line lost while the user is busy agreeing must not end the sign-in.
bool isPassing(Error error) {
  // Errors not listed, such as SlowDown, keep the polling going, so a new error that should end
  // the sign-in must be added here.
  switch (error) {
    case Error::Cancelled:
    case Error::AccessDenied:
    case Error::ExpiredToken:
    case Error::InvalidClient:
    case Error::InvalidGrant:
    case Error::InvalidOAuthResponse:
    case Error::OAuthRequestFailed:
      return false;
    default:
      return true;
  }
}

}  // namespace

Result<DeviceSignIn> DeviceSignIn::begin(const CancelToken& cancel) {
  // Comes first, so that a store that can't be written stops the sign-in before the user is given
  // a code.
  TRY(signIn::checkStore(savedLogin::names));
  DeviceSignIn signIn;
  signIn.issuer_ = TRY(findIssuer());
  const std::string_view configured = text::trim(env::get("TARV_OAUTH_CLIENT_ID").value_or(""));
  signIn.clientId_ = configured.empty() ? builtInClient : configured;
  signIn.endpoints_ = TRY(oauth::discover(signIn.issuer_, {.cancel = cancel}));
  auto requested = signIn.requestCode(cancel);
  // A configured client that the issuer rejects gives way to the built-in one. clientId_ changes
  // with it, because polling, saving and revoking must name the client that the code was issued
  // to.
  if (!requested && requested.error() == Error::InvalidClient && signIn.clientId_ != builtInClient) {
    signIn.clientId_ = builtInClient;
    requested = signIn.requestCode(cancel);
  }
  if (!requested) return fail(requested.error());
  return signIn;
}

Result<> DeviceSignIn::requestCode(const CancelToken& cancel) {
  oauth::Form form;
  form.add("client_id", clientId_).add("scope", scope);
  const SecretString body = TRY(oauth::postForm(endpoints_.deviceAuthorization, form, {.cancel = cancel}));
  json::Document document;
  const auto root = document.parse(body.view());
  if (!root) return fail(Error::InvalidOAuthResponse);
  const auto value = [&](std::string_view name) { return (*root)[name].text().value_or(""); };
  deviceCode_ = SecretString(value("device_code"));
  userCode_ = value("user_code");
  const std::string_view complete = value("verification_uri_complete");
  // The complete address already holds the user code, so it is preferred when the issuer sends it.
  url_ = complete.empty() ? value("verification_uri") : complete;
  expiresIn_ = static_cast<std::int64_t>((*root)["expires_in"].count().value_or(0));
  interval_ = static_cast<std::int64_t>((*root)["interval"].count().value_or(5));
  constexpr std::int64_t longest = 1 << 30;
  // The plain address is required even when the complete one is used. A missing expires_in reads
  // as 0 and is refused, while a missing interval reads as 5 seconds. The bound of 2^30 seconds
  // keeps the later step to milliseconds far from overflow.
  const bool whole = !deviceCode_.empty() && !userCode_.empty() && !value("verification_uri").empty() &&
                     expiresIn_ > 0 && expiresIn_ <= longest && interval_ <= longest;
  return whole ? Result<>() : fail(Error::InvalidOAuthResponse);
}

Result<> DeviceSignIn::awaitApproval(const CancelToken& cancel) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + std::chrono::seconds(expiresIn_);
  // In milliseconds, and at least one second even if the issuer asks for 0. An interval of 5 gives
  // 5000, and one slow-down makes it 10000 for the rest of the polling.
  std::int64_t wait = std::max<std::int64_t>(interval_, 1) * 1000;
  oauth::Form form;
  form.add("client_id", clientId_).add("grant_type", "urn:ietf:params:oauth:grant-type:device_code");
  form.add("device_code", deviceCode_);
  while (true) {
    if (Clock::now() >= end) return fail(Error::LoginTimedOut);
    const auto answer = oauth::exchange({.url = endpoints_.token,
                                         .kind = oauth::Body::form,
                                         .body = form.text(),
                                         .control = {.cancel = cancel}});
    if (answer && answer->ok()) {
      tokens_ = TRY(oauth::parseTokenResponse(answer->body));
      // The user may have cancelled while the tokens were on their way. They are valid by now, so
      // they go to revocation instead of just being dropped.
      if (!cancel.cancelled()) return {};
      discard();
      return fail(Error::Cancelled);
    }
    // An overloaded server may answer with something that is no OAuth error, so the status decides
    // before the body is looked at.
    const bool busy = answer && (answer->status == 429 || answer->status >= 500);
    const Error error = !answer ? answer.error()
                        : busy  ? Error::SlowDown
                                : oauth::classifyErrorBody(answer->body);
    if (error != Error::AuthorizationPending) {
      if (!isPassing(error)) return fail(error);
      log::trace("auth", "sign-in polls more slowly err={}", errorName(error));
      wait += 5000;
    }
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
    // Sleeps no longer than the time left: with 3 seconds to go, a wait of 5000 is cut to about
    // 3000 and the next round reports LoginTimedOut. The inner max() keeps the upper bound from
    // falling below 0, which std::clamp requires.
    if (cancel.waitFor(std::clamp<std::int64_t>(wait, 0, std::max<std::int64_t>(left, 0))))
      return fail(Error::Cancelled);
  }
}

Result<std::vector<GatewayTeam>> DeviceSignIn::loadTeams(const CancelToken& cancel) const {
  auto teams = teams::list(issuer_, tokens_.accessToken, {.cancel = cancel});
  // A cancel is passed on as it is, so the caller can tell it from a failed request.
  if (teams || teams.error() == Error::Cancelled) return teams;
  log::trace("auth", "teams not loaded err={}", errorName(teams.error()));
  return fail(Error::TeamRequestFailed);
}

Result<> DeviceSignIn::save(const GatewayTeam* team, const CancelToken& cancel) {
  // Without a refresh token the login would end with its access token, so it isn't saved.
  if (tokens_.refreshToken.empty()) return fail(Error::NoRefreshToken);
  // A different grant is noted, not refused; the login below records the scope that was granted.
  if (tokens_.scope != scope) log::trace("auth", "granted scope: {}", tokens_.scope);
  const SavedLogin login{.issuer = issuer_,
                         .clientId = clientId_,
                         .accessToken = tokens_.accessToken,
                         .refreshToken = tokens_.refreshToken,
                         .expiresAtMs = oauth::expiryOf(tokens_.accessToken, tokens_.expiresIn),
                         .scope = tokens_.scope,
                         .tokenType = tokens_.tokenType,
                         .teamSlug = team ? std::optional(team->slug) : std::nullopt,
                         .teamId = team ? std::optional(team->id) : std::nullopt};
  const auto store = auth::LockedStore::make(savedLogin::names, cancel);
  const auto saved = store ? savedLogin::save(*store, login) : fail(store.error());
  if (saved || saved.error() == Error::Cancelled) return saved;
  log::trace("auth", "sign-in not saved err={}", errorName(saved.error()));
  return fail(Error::CredentialPersistenceFailed);
}

void DeviceSignIn::discard() const {
  // Makes a call before approval harmless, as there is nothing to queue yet.
  if (tokens_.refreshToken.empty()) return;
  revocation::keepFirst(revocation::Queue::tarvLogin, {.refreshToken = tokens_.refreshToken,
                                                       .accessToken = tokens_.accessToken,
                                                       .issuer = issuer_,
                                                       .clientId = clientId_});
}

}  // namespace tarv
