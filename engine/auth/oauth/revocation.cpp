/*
 * Sends given-up tokens to their providers and keeps those that could not be delivered. A sign-out
 * calls keepFirst before finish, so that the entry is already on disk if the sending fails or is
 * cut short. Later, sendEarlier goes through what is left in a queue. Both send through revoke,
 * which picks the provider's way by queue, and both use isHopeless to decide whether a failed
 * entry is dropped or stays.
 */
#include "engine/auth/oauth/revocation.h"

#include "engine/auth/oauth/discovery.h"
#include "engine/auth/oauth/subscription_client.h"
#include "engine/auth/oauth/token.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/net/url.h"

namespace tarv::revocation {
namespace {

Result<> revokeSubscription(Subscription which, const KeptSignOut& entry, const CallControl& control) {
  const SubscriptionClient& client = subscriptionClient(which);
  // A test address replaces the whole URL, path included; otherwise it is the issuer followed by
  // the revocation path.
  const std::string url =
      TRY(oauth::endpointUrl(client.revokeVariable, client.invalidEndpoint,
                             std::string(client.issuer) + std::string(client.revokePath)));
  const auto hint = which == Subscription::codex ? oauth::TokenHint::refreshToken : oauth::TokenHint::none;
  return oauth::revokeToken(url, client.clientId, entry.refreshToken, hint, control);
}

Result<> revokeGoogle(const KeptSignOut& entry, const CallControl& control) {
  const std::string url =
      TRY(oauth::endpointUrl("TARV_TEST_GOOGLE_REVOKE_URL", Error::InvalidE2EGoogleEndpoint,
                             std::string(addresses::googleTokens) + "/revoke"));
  oauth::Form form;
  form.add("token", entry.refreshToken);
  const auto answer =
      TRY(oauth::exchange({.url = url, .kind = oauth::Body::form, .body = form.text(), .control = control}));
  if (answer.ok()) return {};
  const auto body = json::parseObject(answer.body.view());
  // A token that Google no longer knows has nothing left to revoke, so this refusal counts as done
  // and the entry can be forgotten.
  const bool dead = answer.status == 400 && body && json::textMember(*body, "error") == "invalid_token";
  if (dead) return {};
  // The two errors steer sendEarlier: after a 503 (ServerError) it skips the other entries of the
  // same server, after a 403 (GoogleRevokeFailed) it goes on to the next one.
  const bool passing = answer.status == 429 || answer.status >= 500;
  return fail(passing ? Error::ServerError : Error::GoogleRevokeFailed);
}

Result<> revokeTarvLogin(const KeptSignOut& entry, const CallControl& control) {
  // Without these no request can be made, now or later. The error is a hopeless one, so the entry
  // leaves the queue.
  if (entry.accessToken.empty() || entry.issuer.empty() || entry.clientId.empty())
    return fail(Error::KeptSignOutUnusable);
  const auto endpoints = TRY(oauth::discover(entry.issuer, control));
  if (endpoints.revocation.empty()) return fail(Error::RevocationEndpointMissing);
  using enum oauth::TokenHint;
  // Not wrapped in TRY: a failure here must not keep the refresh token from being sent. It is
  // returned at the end, so the entry counts as revoked only when both went through; a retry sends
  // both again.
  const auto access =
      oauth::revokeToken(endpoints.revocation, entry.clientId, entry.accessToken, accessToken, control);
  TRY(oauth::revokeToken(endpoints.revocation, entry.clientId, entry.refreshToken, refreshToken, control));
  return access;
}

// The token sits in `refreshToken` whatever its kind; `tokenTypeHint` says whether it is really an
// access token. The endpoint comes from the saved entry and is checked against the server's
// address before the token or the client's secret goes out.
Result<> revokeMcp(const KeptSignOut& entry, const CallControl& control) {
  const auto method = oauth::parseClientAuth(entry.clientAuth);
  const bool hinted = entry.tokenTypeHint == "refresh_token" || entry.tokenTypeHint == "access_token";
  if (!method || !hinted || entry.clientId.empty() ||
      net::checkUrlTarget(entry.revocationEndpoint, entry.serverUrl) != net::EndpointCheck::allowed)
    return fail(Error::KeptSignOutUnusable);
  const ClientAuth client{entry.clientId, entry.clientSecret, *method};
  oauth::Form form;
  oauth::writeTokenForm(form,
                        {.kind = oauth::TokenForm::Kind::revocation,
                         .value = entry.refreshToken,
                         .second = SecretString(entry.tokenTypeHint)},
                        {}, client);
  const auto answer = TRY(oauth::exchange({.url = entry.revocationEndpoint,
                                           .kind = oauth::Body::form,
                                           .body = form.text(),
                                           .authorization = oauth::basicAuthHeader(client),
                                           .control = control}));
  if (answer.ok()) return {};
  return fail(answer.status == 429 || answer.status >= 500 ? Error::ServerError : Error::RevocationRefused);
}

// Whether the provider has answered, and would answer the same to the next entry only by chance.
bool isAnswer(Error error) {
  // OAuthRequestFailed is also what postForm makes of an error body without a known word. It
  // therefore counts as an answer, and the queue goes on.
  switch (error) {
    case Error::OAuthRequestFailed:
    case Error::AccessDenied:
    case Error::InvalidClient:
    case Error::InvalidGrant:
    case Error::GoogleRevokeFailed:
    case Error::RevocationRefused:
      return true;
    default:
      return isHopeless(error);
  }
}

// A failure is only traced: the entry then stays and may be sent once more, which does less harm
// than failing a sign-out that has already happened.
void forget(Queue queue, const KeptSignOut& entry) {
  if (const auto forgotten = keptSignOuts::forget(queue, entry.refreshToken); !forgotten) {
    log::trace("auth", "kept sign-out not forgotten queue={} err={}", keptSignOuts::queueName(queue),
               errorName(forgotten.error()));
  }
}

}  // namespace

bool isHopeless(Error error) {
  return error == Error::InvalidE2EOAuthEndpoint || error == Error::RevocationEndpointMissing ||
         error == Error::InvalidE2EOAuthIssuer || error == Error::KeptSignOutUnusable;
}

Result<> revoke(Queue queue, const KeptSignOut& entry, const CancelToken& cancel) {
  // One deadline spans all steps of an entry. The tarv sign-in has to fit discovery and two
  // revocations into it, the others a single request.
  const std::chrono::seconds limit(queue == Queue::tarvLogin ? 45 : 15);
  const CallControl control{.deadline = std::chrono::steady_clock::now() + limit, .cancel = cancel};
  switch (queue) {
    case Queue::codex:
      return revokeSubscription(Subscription::codex, entry, control);
    case Queue::grok:
      return revokeSubscription(Subscription::grok, entry, control);
    case Queue::google:
      return revokeGoogle(entry, control);
    case Queue::tarvLogin:
      return revokeTarvLogin(entry, control);
    case Queue::mcp:
      return revokeMcp(entry, control);
  }
  return {};
}

// A sign-out goes on even if this fails. The answer has to be handed to finish as `kept`, which
// otherwise would promise a retry that nothing can make.
bool keepFirst(Queue queue, const KeptSignOut& entry) {
  const auto kept = keptSignOuts::keep(queue, entry);
  if (!kept) {
    log::trace("auth", "sign-out not kept queue={} err={}", keptSignOuts::queueName(queue),
               errorName(kept.error()));
  }
  return kept.has_value();
}

SignOut finish(Queue queue, const KeptSignOut& entry, bool kept, const CancelToken& cancel) {
  const auto revoked = revoke(queue, entry, cancel);
  if (!revoked) {
    log::trace("auth", "not revoked queue={} err={}", keptSignOuts::queueName(queue),
               errorName(revoked.error()));
    // Offline with a kept entry gives tryLater, and the entry stays. Offline without one gives
    // unconfirmed. A hopeless error gives unconfirmed too, but the kept entry is removed below.
    // Cancelling is not hopeless, so it leaves the entry for later.
    if (kept && !isHopeless(revoked.error())) return SignOut::tryLater;
  }
  if (kept) forget(queue, entry);
  return revoked ? SignOut::revoked : SignOut::unconfirmed;
}

Earlier sendEarlier(Queue queue, const std::function<void()>& announce, const CancelToken& cancel) {
  const auto kept = keptSignOuts::read(queue);
  if (!kept) {
    log::trace("auth", "kept sign-outs not read queue={} err={}", keptSignOuts::queueName(queue),
               errorName(kept.error()));
    // An unreadable queue looks like an empty one to the caller: nothing is announced and nothing
    // is reported as dropped.
    return {};
  }
  if (!kept->entries.empty()) announce();
  std::vector<std::string> silent;  // servers that could not be reached
  for (const KeptSignOut& entry : kept->entries) {
    if (cancel.cancelled()) break;
    // Saves waiting for the same dead server again. With entries for A, A and B, a lost connection
    // to A skips the second and still sends the one for B.
    if (std::ranges::find(silent, entry.serverUrl) != silent.end()) continue;
    const auto revoked = revoke(queue, entry, cancel);
    // An entry that was refused, but not hopelessly, falls through both branches: it stays in the
    // queue, and its server is still asked about the next one.
    if (revoked || isHopeless(revoked.error())) {
      forget(queue, entry);
    } else if (!isAnswer(revoked.error())) {
      silent.push_back(entry.serverUrl);
    }
  }
  return {.dropped = kept->dropped};
}

}  // namespace tarv::revocation
