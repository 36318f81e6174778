// Renews the Google account that is in use.
#include "engine/auth/oauth/google_client.h"
#include "engine/auth/oauth/renewal.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/store/google_accounts.h"
#include "engine/base/json/json_document.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

constexpr std::int64_t marginSeconds = 300;

std::int64_t nowSeconds() {
  return clock::nowMs() / 1000;
}

bool isDue(const GoogleAccount& account) {
  return account.accessToken.empty() || account.accessTokenExpiresAt - nowSeconds() <= marginSeconds;
}

Credential credentialOf(GoogleAccount account) {
  return {.kind = CredentialKind::googleSubscription,
          .secret = std::move(account.accessToken),
          .accountId = std::move(account.subject),
          .refreshAtMs = std::max<std::int64_t>(0, account.accessTokenExpiresAt - marginSeconds) * 1000};
}

Result<> renew(const auth::LockedStore& store, GoogleAccounts& accounts, const CancelToken& cancel) {
  GoogleAccount account = *accounts.find(accounts.active);
  if (account.refreshTokenExpiresAt <= nowSeconds()) return fail(Error::GoogleSignInRequired);
  const GoogleClient client = TRY(googleClient::load());
  oauth::Form form;
  form.add("grant_type", "refresh_token").add("refresh_token", account.refreshToken);
  form.add("client_id", account.clientId).add("client_secret", client.secret);
  // An answer spends the token that is saved: from here on it is awaited and kept, whoever has given up.
  if (cancel.cancelled()) return fail(Error::Cancelled);
  auto answer = googleClient::requestTokens(
      {.form = form, .dpopKey = account.dpopKey, .dpopNonce = account.dpopNonce, .beforeEach = [&store] {
         store.stamp();
       }});
  if (!answer && answer.error() == Error::InvalidGrant) {
    // Of several it stays the active one until the user signs in again: none takes its place unnoticed.
    const std::string subject = account.subject;
    account.refreshTokenExpiresAt = 1;
    account.accessTokenExpiresAt = 1;
    TRY(accounts.put(std::move(account)));
    if (accounts.accounts.size() == 1) accounts.remove(subject);
    TRY(googleAccounts::save(store, accounts));
    return fail(Error::GoogleSignInRequired);
  }
  if (!answer && answer.error() == Error::InvalidDpopKey) return fail(Error::InvalidGoogleSession);
  if (!answer) return fail(answer.error());
  auto tokens = oauth::parseAnyTokens(answer->body);
  json::Document document;
  const auto lifetime =
      tokens ? (*document.parse(answer->body.view()))["refresh_token_expires_in"].count() : std::nullopt;
  if (!tokens) return fail(Error::InvalidGoogleOAuthResponse);
  account.accessToken = std::move(tokens->accessToken);
  account.accessTokenExpiresAt = nowSeconds() + tokens->expiresIn.value_or(3599);
  if (!tokens->refreshToken.empty()) account.refreshToken = std::move(tokens->refreshToken);
  if (lifetime)
    account.refreshTokenExpiresAt =
        nowSeconds() + static_cast<std::int64_t>(std::min<std::uint64_t>(*lifetime, 1ull << 40));
  account.dpopNonce = std::move(answer->dpopNonce);
  TRY(accounts.put(std::move(account)));
  return googleAccounts::save(store, accounts);
}

}  // namespace

Result<std::optional<Credential>> renewal::google(const RenewalRequest& request) {
  const bool careful = request.mode == RefreshMode::force || request.mode == RefreshMode::replaceRejected;
  if (!careful) {
    auto account = TRY(googleAccounts::peekActive());
    if (!account) return std::nullopt;
    if (!isWanted(request, isDue(*account), account->accessToken)) return credentialOf(std::move(*account));
  }
  const auto store = TRY(auth::LockedStore::take(googleAccounts::names, request.cancel));
  auto accounts = store ? TRY(googleAccounts::load(store->home())) : std::nullopt;
  if (!accounts) return std::nullopt;
  const GoogleAccount& active = *accounts->find(accounts->active);
  if (isWanted(request, isDue(active), active.accessToken)) TRY(renew(*store, *accounts, request.cancel));
  return credentialOf(std::move(*accounts->find(accounts->active)));
}

}  // namespace tarv
