// Renews the sign-in to the maker's gateway.
#include "engine/auth/oauth/discovery.h"
#include "engine/auth/oauth/jwt.h"
#include "engine/auth/oauth/renewal.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/store/kept_team.h"
#include "engine/auth/store/saved_login.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

constexpr std::int64_t marginMs = 60000;

Credential credentialOf(SavedLogin login) {
  return {.kind = CredentialKind::tarvLogin,
          .secret = std::move(login.accessToken),
          .teamId = std::move(login.teamId),
          .teamSlug = std::move(login.teamSlug),
          .refreshAtMs = login.expiresAtMs - marginMs};
}

bool isDue(const SavedLogin& login) {
  return login.expiresAtMs - marginMs <= clock::nowMs();
}

// Whether the issuer has ended the sign-in, rather than failed to answer.
bool isRefusal(Error error) {
  return error == Error::AccessDenied || error == Error::ExpiredToken || error == Error::InvalidClient ||
         error == Error::InvalidGrant;
}

Result<> drop(const auth::LockedStore& store, const SavedLogin& login) {
  keptTeam::keep(store, login);
  if (auth::deleteCredentialFile(store.home(), store.file())) return {};
  return fail(Error::OAuthSessionCleanupUncertain);
}

Result<OAuthTokenResponse> askForTokens(const auth::LockedStore& store, const SavedLogin& login,
                                        const CancelToken& cancel) {
  store.stamp();
  const auto endpoints = TRY(oauth::discover(login.issuer, {.cancel = cancel}));
  store.stamp();
  oauth::Form form;
  form.add("client_id", login.clientId)
      .add("grant_type", "refresh_token")
      .add("refresh_token", login.refreshToken);
  // An answer spends the token that is saved: from here on it is awaited and kept, whoever has given up.
  if (cancel.cancelled()) return fail(Error::Cancelled);
  const auto answer =
      TRY(oauth::exchange({.url = endpoints.token, .kind = oauth::Body::form, .body = form.text()}));
  if (answer.ok()) return oauth::parseTokenResponse(answer.body);
  const bool judged = answer.status >= 400 && answer.status <= 499 && answer.status != 429;
  return fail(judged ? oauth::classifyErrorBody(answer.body) : Error::OAuthRequestFailed);
}

Result<> renew(const auth::LockedStore& store, SavedLogin& login, const CancelToken& cancel) {
  TRY(auth::checkReplaceable(store.home(), store.file()));
  auto tokens = askForTokens(store, login, cancel);
  if (!tokens) {
    if (isRefusal(tokens.error())) TRY(drop(store, login));
    return fail(tokens.error());
  }
  const bool rotated = !tokens->refreshToken.empty();
  login.accessToken = std::move(tokens->accessToken);
  if (rotated) login.refreshToken = std::move(tokens->refreshToken);
  if (!tokens->scope.empty()) login.scope = std::move(tokens->scope);
  login.tokenType = std::move(tokens->tokenType);
  login.expiresAtMs = oauth::expiryOf(login.accessToken, tokens->expiresIn);
  const auto saved = savedLogin::save(store, login);
  if (saved) return {};
  log::trace("auth", "renewed tarv login not saved err={}", errorName(saved.error()));
  // What is saved is spent, unless the issuer lets it be used again.
  if (rotated) TRY(drop(store, login));
  return fail(Error::OAuthSessionCleanupUncertain);
}

}  // namespace

Result<std::optional<Credential>> renewal::tarvLogin(const RenewalRequest& request) {
  const bool careful = request.mode == RefreshMode::force || request.mode == RefreshMode::replaceRejected;
  if (!careful) {
    auto login = TRY(savedLogin::peek());
    if (!login) return std::nullopt;
    if (!isWanted(request, isDue(*login), login->accessToken)) return credentialOf(std::move(*login));
  }
  const std::int64_t start = clock::monotonicMs();
  const auto store = TRY(auth::LockedStore::take(savedLogin::names, request.cancel));
  auto login = store ? TRY(savedLogin::load(store->home())) : std::nullopt;
  if (!login) return std::nullopt;
  const bool wanted = isWanted(request, isDue(*login), login->accessToken);
  const auto renewed = wanted ? renew(*store, *login, request.cancel) : Result<>();
  log::trace("auth", "tarv login outcome={} err={} ms={}",
             !renewed ? "failed"
             : wanted ? "rotated"
                      : "saved_login_used",
             renewed ? "none" : errorName(renewed.error()), clock::monotonicMs() - start);
  if (!renewed) return fail(renewed.error());
  const bool shortLived = wanted && isDue(*login);
  Credential credential = credentialOf(std::move(*login));
  if (shortLived) credential.refreshAtMs = *credential.refreshAtMs + marginMs;
  return credential;
}

}  // namespace tarv
