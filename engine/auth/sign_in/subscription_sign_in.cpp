/*
 * Carries one browser sign-in from the address to the saved login. begin opens the local listener
 * and builds the address; finish waits for a callback, which comes from the browser or from
 * pasteCode, and redeem exchanges its code for tokens and saves them. Both stages must use the
 * same BrowserSignIn, as it holds the verifier and the redirect address that belong to the
 * challenge sent at the start. Once tokens are issued, each failure puts the refresh token in the
 * revocation queue.
 */
#include "engine/auth/sign_in/subscription_sign_in.h"

#include <algorithm>

#include "engine/auth/oauth/jwt.h"
#include "engine/auth/oauth/revocation.h"
#include "engine/auth/oauth/subscription_client.h"
#include "engine/auth/oauth/token.h"
#include "engine/auth/sign_in/browser_sign_in.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

// Counted from the call of finish, not from begin, and it limits only the wait for the callback.
constexpr std::chrono::seconds timeLimit{300};

// What differs between the two providers beyond their SubscriptionClient.
struct Flow {
  std::string_view host;  // as the redirect address names this machine
  std::string_view path;
  std::string_view origin;
  std::string_view authorizePath;
  std::string_view scope;
  Error refused;
  Error requestFailed;
  revocation::Queue queue;
};

// The table entries are static, so the reference stays valid for the life of the program.
const Flow& flowOf(Subscription which) {
  static constexpr Flow codex{
      .host = "localhost",
      .path = "/auth/callback",
      .authorizePath = "/oauth/authorize",
      .scope = "openid profile email offline_access api.connectors.read api.connectors.invoke",
      .refused = Error::ChatGptAuthorizationFailed,
      .requestFailed = Error::ChatGptOAuthRequestFailed,
      .queue = revocation::Queue::codex};
  static constexpr Flow grok{.host = "127.0.0.1",
                             .path = "/callback",
                             .origin = addresses::xAiAccounts,
                             .authorizePath = "/oauth2/authorize",
                             .scope = "openid profile email offline_access grok-cli:access api:access",
                             .refused = Error::GrokAuthorizationFailed,
                             .requestFailed = Error::GrokOAuthRequestFailed,
                             .queue = revocation::Queue::grok};
  return which == Subscription::codex ? codex : grok;
}

// OpenAI sends browsers to no other ports than these two.
Result<CallbackListener> openListener(Subscription which) {
  // Port 0 lets the system choose a free one.
  if (which == Subscription::grok || env::get("TARV_TEST_CHATGPT_ISSUER_URL"))
    return CallbackListener::open({0});
  auto listener = CallbackListener::open({1455, 1457});
  if (!listener) return fail(Error::ChatGptOAuthCallbackPortUnavailable);
  return listener;
}

}  // namespace

SubscriptionSignIn::SubscriptionSignIn(Subscription which, std::unique_ptr<BrowserSignIn> browser,
                                       std::string tokenUrl)
    : which_(which), browser_(std::move(browser)), tokenUrl_(std::move(tokenUrl)) {}
// Defaulted here and not in the header, where BrowserSignIn is only declared: unique_ptr needs the
// full type to delete it.
SubscriptionSignIn::SubscriptionSignIn(SubscriptionSignIn&&) noexcept = default;
SubscriptionSignIn::~SubscriptionSignIn() = default;

Result<SubscriptionSignIn> SubscriptionSignIn::begin(Subscription which) {
  // Comes first, so that a store that can't be used is reported before the user goes through the
  // browser.
  TRY(signIn::checkStore(subscriptionLogin::names(which)));
  const SubscriptionClient& client = subscriptionClient(which);
  const Flow& flow = flowOf(which);
  std::string issuer =
      TRY(oauth::endpointUrl(client.issuerVariable, client.invalidEndpoint, std::string(client.issuer)));
  while (issuer.ends_with('/')) issuer.pop_back();
  // Has a variable of its own, and its default is built from client.issuer; overriding the issuer
  // alone does not move it.
  const std::string tokenUrl =
      TRY(oauth::endpointUrl(client.tokenVariable, client.invalidEndpoint,
                             std::string(client.issuer) + std::string(client.tokenPath)));
  auto listener = TRY(openListener(which));
  auto browser = std::make_unique<BrowserSignIn>(std::move(listener), flow.host, flow.path);
  oauth::Form query;
  query.add("response_type", "code").add("client_id", client.clientId);
  query.add("redirect_uri", browser->redirectUri).add("scope", flow.scope);
  // Only the challenge travels through the browser. The verifier stays here until redeem sends it,
  // so a code that was picked up on the way can't be exchanged without it.
  query.add("code_challenge", browser->challenge).add("code_challenge_method", "S256");
  if (which == Subscription::codex) {
    query.add("id_token_add_organizations", "true").add("codex_cli_simplified_flow", "true");
    query.add("state", browser->state).add("originator", "tarv");
  } else {
    query.add("state", browser->state).add("referrer", "tarv");
  }
  SubscriptionSignIn signIn(which, std::move(browser), tokenUrl);
  // The browser was moved into signIn one line earlier, so it has to be reached through there.
  signIn.url_ = signIn.browser_->authorizationUrl(issuer + std::string(flow.authorizePath), query);
  return signIn;
}

// Takes 1 to 4096 characters from '!' to '~' once the ends are trimmed: " abc\r\n" passes as
// "abc", while "two words" fails on its inner blank. The code is only handed over here; finish
// redeems it.
Result<> SubscriptionSignIn::pasteCode(std::string_view line) {
  const std::string_view code = text::trim(line);
  const bool plausible = !code.empty() && code.size() <= 4096 &&
                         std::ranges::all_of(code, [](char c) { return c > ' ' && c <= '~'; });
  if (!plausible) return fail(Error::InvalidGrokAuthorizationCode);
  browser_->pasted.put({.code = SecretString(code)});
  return {};
}

Result<> SubscriptionSignIn::finish(const CancelToken& cancel) {
  const Flow& flow = flowOf(which_);
  const CallControl control{.deadline = std::chrono::steady_clock::now() + timeLimit, .cancel = cancel};
  Callback callback = TRY(browser_->awaitReturn(flow.path, flow.origin, control));
  const auto done = callback.error.empty() ? redeem(callback.code, cancel) : fail(flow.refused);
  // Answered after redeem, so the page shows whether the sign-in was really saved and not just
  // that the code arrived. A pasted code has no browser to answer.
  if (callback.browser) callback.browser->answer(done.has_value());
  return done;
}

Result<> SubscriptionSignIn::redeem(const SecretString& code, const CancelToken& cancel) {
  const Flow& flow = flowOf(which_);
  const SubscriptionClient& client = subscriptionClient(which_);
  oauth::Form form;
  form.add("grant_type", "authorization_code").add("client_id", client.clientId).add("code", code);
  // OAuth wants the same redirect address here as in the authorization request.
  form.add("code_verifier", browser_->verifier).add("redirect_uri", browser_->redirectUri);
  const auto answer = TRY(oauth::exchange(
      {.url = tokenUrl_, .kind = oauth::Body::form, .body = form.text(), .control = {.cancel = cancel}}));
  if (!answer.ok()) log::trace("auth", "the code was not exchanged status={}", answer.status);
  auto tokens = answer.ok() ? oauth::parseAnyTokens(answer.body) : fail(flow.requestFailed);
  // An answer without a refresh token counts as a failed request too. Network errors have left
  // through TRY above and keep their own names.
  if (!tokens || tokens->refreshToken.empty()) return fail(flow.requestFailed);
  // From here on tokens are about that nobody may forget.
  const KeptSignOut issued{.refreshToken = tokens->refreshToken};
  const auto account = which_ == Subscription::codex
                           ? accounts::ofChatGpt(tokens->accessToken)
                           : accounts::ofGrok(tokens->accessToken, {.cancel = cancel});
  // The cancel is looked at again here, since it may have come after the exchange was done; the
  // tokens then exist at the provider and must be queued. A failed account lookup is reported
  // ahead of the cancel.
  if (!account || cancel.cancelled()) {
    revocation::keepFirst(flow.queue, issued);
    return fail(account ? Error::Cancelled : account.error());
  }
  // Must be worked out before the next statement moves the access token away.
  const std::int64_t expiry = oauth::expiryOf(tokens->accessToken, tokens->expiresIn);
  const SubscriptionLogin login{std::move(tokens->accessToken), std::move(tokens->refreshToken), expiry,
                                *account};
  const auto store = auth::LockedStore::make(subscriptionLogin::names(which_), cancel);
  const auto saved = store ? subscriptionLogin::save(which_, *store, login) : fail(store.error());
  if (saved) return {};
  log::trace("auth", "sign-in not saved err={}", errorName(saved.error()));
  revocation::keepFirst(flow.queue, issued);
  // The caller gets this one error whether the lock or the write failed; the cause goes only to
  // the trace.
  return fail(Error::CredentialPersistenceFailed);
}

}  // namespace tarv
