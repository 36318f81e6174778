// Renews the sign-ins to a ChatGPT and to a Grok subscription.
#include <fmt/format.h>

#include "engine/auth/oauth/jwt.h"
#include "engine/auth/oauth/renewal.h"
#include "engine/auth/oauth/subscription_client.h"
#include "engine/auth/oauth/token.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

constexpr std::int64_t marginMs = 60000;

std::int64_t refreshAt(const SubscriptionLogin& login) {
  return std::max<std::int64_t>(0, login.expiresAtMs - marginMs);
}

class Renewal {
 public:
  Renewal(Subscription which, const auth::LockedStore& store, SubscriptionLogin& login,
          const CancelToken& cancel)
      : which_(which), store_(store), login_(login), cancel_(cancel) {}

  Result<> run() {
    TRY(auth::checkReplaceable(store_.home(), store_.file()));
    OAuthTokenResponse tokens = TRY(askForTokens());
    const bool rotated = !tokens.refreshToken.empty();
    if (codex()) {
      const auto account = accounts::ofChatGpt(tokens.accessToken);
      if (account && *account != login_.accountId) return signOut(Error::ChatGptAccountChanged);
    }
    login_.accessToken = std::move(tokens.accessToken);
    if (rotated) login_.refreshToken = std::move(tokens.refreshToken);
    login_.expiresAtMs = oauth::expiryOf(login_.accessToken, tokens.expiresIn);
    const auto saved = subscriptionLogin::save(which_, store_, login_);
    if (!saved) {
      log::trace("auth", "renewed {} not saved err={}", store_.file(), errorName(saved.error()));
      // What is saved is spent, unless the provider lets it be used again.
      if (rotated) (void)auth::deleteCredentialFile(store_.home(), store_.file());
      return fail(Error::CredentialRefreshPersistenceUncertain);
    }
    return codex() ? Result<>() : checkGrokAccount();
  }

 private:
  bool codex() const { return which_ == Subscription::codex; }
  Error requestFailed() const {
    return codex() ? Error::ChatGptOAuthRequestFailed : Error::GrokOAuthRequestFailed;
  }

  Result<> signOut(Error reason) {
    log::trace("auth", "{} removed err={}", store_.file(), errorName(reason));
    if (auth::deleteCredentialFile(store_.home(), store_.file())) return fail(reason);
    return fail(Error::CredentialRefreshPersistenceUncertain);
  }

  Result<oauth::Response> send() {
    const SubscriptionClient& client = subscriptionClient(which_);
    const std::string url =
        TRY(oauth::endpointUrl(client.tokenVariable, client.invalidEndpoint,
                               std::string(client.issuer) + std::string(client.tokenPath)));
    // An answer spends the token that is saved: from here on it is awaited and kept, whoever has given up.
    if (cancel_.cancelled()) return fail(Error::Cancelled);
    if (codex()) {
      std::string body;
      body.reserve(512 + 2 * login_.refreshToken.view().size());
      json::JsonWriter(body)
          .beginObject()
          .member("client_id", client.clientId)
          .member("grant_type", "refresh_token")
          .member("refresh_token", login_.refreshToken.view())
          .endObject();
      auto answer = oauth::exchange({.url = url, .kind = oauth::Body::json, .body = body});
      SecretString::wipe(body);
      return answer;
    }
    oauth::Form form;
    form.add("grant_type", "refresh_token").add("client_id", client.clientId);
    form.add("refresh_token", login_.refreshToken);
    if (const auto team = accounts::grokTeam(login_.accessToken); team && *team)
      form.add("principal_type", "Team").add("principal_id", **team);
    return oauth::exchange({.url = url, .kind = oauth::Body::form, .body = form.text()});
  }

  // Whether the provider has ended the sign-in, rather than failed to answer.
  bool isRefusal(const oauth::Response& answer) const {
    if (answer.status < 400 || answer.status > 499 || answer.status == 429) return false;
    constexpr std::string_view words[] = {R"("invalid_grant")", R"("refresh_token_expired")",
                                          R"("refresh_token_reused")", R"("refresh_token_invalidated")"};
    return std::ranges::any_of(std::span(words).first(codex() ? 4 : 1),
                               [&](std::string_view word) { return answer.body.view().contains(word); });
  }

  Result<OAuthTokenResponse> askForTokens() {
    store_.stamp();
    const oauth::Response answer = TRY(send());
    if (!answer.ok()) {
      log::trace("auth", "{} not renewed status={}", store_.file(), answer.status);
      if (isRefusal(answer)) TRY(signOut(Error::CredentialRefreshRejected));
      return fail(requestFailed());
    }
    auto tokens = oauth::parseAnyTokens(answer.body);
    if (!tokens) log::trace("auth", "{} got an answer without tokens", store_.file());
    if (!tokens) return fail(requestFailed());
    return tokens;
  }

  // The tokens are saved by now: a lost line may not cost them. Only another account's are thrown away.
  Result<> checkGrokAccount() {
    store_.stamp();
    const auto account = accounts::ofGrok(login_.accessToken, {.cancel = cancel_});
    if (account && *account != login_.accountId) return signOut(Error::GrokAccountChanged);
    return {};
  }

  const Subscription which_;
  const auth::LockedStore& store_;
  SubscriptionLogin& login_;
  const CancelToken& cancel_;
};

Credential credentialOf(Subscription which, SubscriptionLogin login) {
  const std::int64_t renewAt = refreshAt(login);
  return {.kind = which == Subscription::codex ? CredentialKind::chatgptSubscription
                                               : CredentialKind::grokSubscription,
          .secret = std::move(login.accessToken),
          .accountId = std::move(login.accountId),
          .refreshAtMs = renewAt};
}

}  // namespace

const SubscriptionClient& subscriptionClient(Subscription which) {
  static constexpr SubscriptionClient codex{.issuer = addresses::openAi,
                                            .issuerVariable = "TARV_TEST_CHATGPT_ISSUER_URL",
                                            .tokenPath = "/oauth/token",
                                            .tokenVariable = "TARV_TEST_CHATGPT_TOKEN_URL",
                                            .revokePath = "/oauth/revoke",
                                            .revokeVariable = "TARV_TEST_CHATGPT_REVOKE_URL",
                                            .invalidEndpoint = Error::InvalidE2EChatGptEndpoint,
                                            .clientId = "app_Tq8WcYbNu2LsRgK5vHd3ZjPx"};
  static constexpr SubscriptionClient grok{.issuer = addresses::xAi,
                                           .issuerVariable = "TARV_TEST_GROK_ISSUER_URL",
                                           .tokenPath = "/oauth2/token",
                                           .tokenVariable = "TARV_TEST_GROK_TOKEN_URL",
                                           .revokePath = "/oauth2/revoke",
                                           .revokeVariable = "TARV_TEST_GROK_REVOKE_URL",
                                           .invalidEndpoint = Error::InvalidE2EGrokEndpoint,
                                           .clientId = "6d2f8e49-c1b3-4a70-95e6-2b7c0d4f81e3"};
  return which == Subscription::codex ? codex : grok;
}

Result<std::optional<Credential>> renewal::subscription(Subscription which, const RenewalRequest& request) {
  const auto isDue = [](const SubscriptionLogin& login) { return refreshAt(login) <= clock::nowMs(); };
  const bool careful = request.mode == RefreshMode::force || request.mode == RefreshMode::replaceRejected;
  if (!careful) {
    auto login = TRY(subscriptionLogin::peek(which));
    if (!login) return std::nullopt;
    if (!isWanted(request, isDue(*login), login->accessToken)) return credentialOf(which, std::move(*login));
  }
  const auto store = TRY(auth::LockedStore::take(subscriptionLogin::names(which), request.cancel));
  auto login = store ? TRY(subscriptionLogin::load(which, store->home())) : std::nullopt;
  if (!login) return std::nullopt;
  if (isWanted(request, isDue(*login), login->accessToken))
    TRY(Renewal(which, *store, *login, request.cancel).run());
  return credentialOf(which, std::move(*login));
}

}  // namespace tarv
