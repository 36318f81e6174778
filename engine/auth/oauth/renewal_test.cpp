/*
 * Drives token renewal and late revocation against a test OAuth server, with sign-ins saved
 * beforehand. The fixture points the environment at that server, and the tests then change how it
 * answers. What counts is the token handed out, what is left in the store and how many requests
 * the server saw. A test that overrides one of the addresses has to set the server's environment
 * again before its requests can arrive there.
 */
#include "engine/auth/oauth/renewal.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/auth/oauth/dpop.h"
#include "engine/auth/oauth/revocation.h"
#include "engine/auth/store/kept_team.h"
#include "engine/auth/store/test_sign_ins.h"
#include "tests/support/oauth_server.h"

namespace tarv {
namespace {

class Renewal : public testing::Test {
 protected:
  Renewal() { test.set(server.environment()); }

  // Declared before `test`, so it is still there when `test` is destroyed.
  test::OAuthServer server;
  TestSignIns test;
};

TEST_F(Renewal, HappensWhenItIsDue) {
  test.signIn(server.url(), server.issueRefreshToken(), 120);
  EXPECT_EQ((*renewal::tarvLogin({}))->secret.view(), "old-access");
  // With 120 seconds left the saved token was handed out; 59 are too few. The stored mode gives
  // the old one even now, as isWanted turns it down before it looks at the time.
  test.signIn(server.url(), server.issueRefreshToken(), 59);
  EXPECT_EQ((*renewal::tarvLogin({.mode = RefreshMode::stored}))->secret.view(), "old-access");
  const auto renewed = renewal::tarvLogin({});
  ASSERT_TRUE(renewed && *renewed);
  EXPECT_NE((*renewed)->secret.view(), "old-access");
  EXPECT_EQ((*renewed)->teamId, "team_1");
  EXPECT_EQ((*renewal::tarvLogin({}))->secret, (*renewed)->secret);
  // Another tarv has replaced the refused one by now.
  const RenewalRequest other{.mode = RefreshMode::replaceRejected, .rejected = SecretString("old-access")};
  EXPECT_EQ((*renewal::tarvLogin(other))->secret, (*renewed)->secret);
  // Only the call that found 59 seconds left has asked the server: the next one met a fresh token,
  // and `other` names a token that is no longer the saved one.
  EXPECT_EQ(server.count("refresh_token"), 1);
  const RenewalRequest same{.mode = RefreshMode::replaceRejected, .rejected = (*renewed)->secret};
  // Here the refused token is the saved one, so it is renewed before its time.
  EXPECT_FALSE((*renewal::tarvLogin(same))->secret == (*renewed)->secret);
}

TEST_F(Renewal, ManyAtOnceRenewOnce) {
  // The slow answer holds the first renewal open while the other threads arrive, so that they
  // compete for it.
  server.set({.delay = std::chrono::milliseconds(100)});
  for (const Subscription which : {Subscription::codex, Subscription::grok}) {
    test.signIn(which, server.issueRefreshToken(), 10);
    // The server's count runs on through both rounds, so each is measured from its own start.
    const int before = server.count("refresh_token");
    std::mutex mutex;
    std::set<std::string> secrets;
    {
      // A jthread joins when it is destroyed: leaving this block waits for all ten, and the set
      // can then be read without the mutex.
      std::vector<std::jthread> threads;
      for (int i = 0; i < 10; ++i) {
        threads.emplace_back([&] {
          const auto credential = renewal::subscription(which, {});
          const std::lock_guard lock(mutex);
          secrets.emplace(credential && *credential ? (*credential)->secret.view() : "none");
        });
      }
    }
    EXPECT_EQ(secrets.size(), 1u);
    EXPECT_FALSE(secrets.contains("none"));
    EXPECT_EQ(server.count("refresh_token"), before + 1);
  }
}

TEST_F(Renewal, OnlyARefusalForGoodSignsOut) {
  test.signIn(server.url(), server.issueRefreshToken(), 0);
  test.signIn(Subscription::codex, server.issueRefreshToken(), 0);
  server.set({.brokenAnswers = 2});
  EXPECT_EQ(renewal::tarvLogin({}).error(), Error::OAuthRequestFailed);
  EXPECT_EQ(renewal::subscription(Subscription::codex, {}).error(), Error::ChatGptOAuthRequestFailed);
  EXPECT_TRUE(*savedLogin::peek());
  EXPECT_TRUE(*subscriptionLogin::peek(Subscription::codex));
  server.set({.refusal = "invalid_grant"});
  EXPECT_EQ(renewal::tarvLogin({}).error(), Error::InvalidGrant);
  EXPECT_EQ(renewal::subscription(Subscription::codex, {}).error(), Error::CredentialRefreshRejected);
  EXPECT_FALSE(*savedLogin::peek());
  EXPECT_FALSE(*subscriptionLogin::peek(Subscription::codex));
  // The team is kept apart from the sign-in and outlives it.
  EXPECT_EQ(keptTeam::read()->id, "team_1");
}

TEST_F(Renewal, TokensOfAnotherAccountAreNotTaken) {
  server.set({.account = "somebody-else"});
  test.signIn(Subscription::codex, server.issueRefreshToken(), 0);
  test.signIn(Subscription::grok, server.issueRefreshToken(), 0);
  EXPECT_EQ(renewal::subscription(Subscription::codex, {}).error(), Error::ChatGptAccountChanged);
  EXPECT_EQ(renewal::subscription(Subscription::grok, {}).error(), Error::GrokAccountChanged);
  EXPECT_FALSE(*subscriptionLogin::peek(Subscription::codex));
}

TEST_F(Renewal, GoogleGetsTheNonceThatItWants) {
  server.set({.wantsNonce = true});
  GoogleAccounts accounts;
  // 299 seconds left are already too few for Google, while the tarv sign-in kept its token with
  // 120. This expiry is in seconds, hence the division.
  ASSERT_TRUE(accounts.put({.subject = "s",
                            .email = "e",
                            .clientId = "c",
                            .refreshToken = SecretString(server.issueRefreshToken()),
                            .refreshTokenExpiresAt = googleAccounts::neverExpires,
                            .accessToken = SecretString("old"),
                            .accessTokenExpiresAt = clock::nowMs() / 1000 + 299,
                            .dpopKey = *dpop::makeKey()}));
  ASSERT_TRUE(googleAccounts::save(*auth::LockedStore::make(googleAccounts::names), accounts));
  const auto renewed = renewal::google({});
  ASSERT_TRUE(renewed && *renewed);
  EXPECT_NE((*renewed)->secret.view(), "old");
  EXPECT_EQ((*googleAccounts::peekActive())->dpopNonce, "fresh-nonce");
  server.set({.refusal = "invalid_grant"});
  // Forced, because the token has just been renewed and would not be due.
  EXPECT_EQ(renewal::google({.mode = RefreshMode::force}).error(), Error::GoogleSignInRequired);
  EXPECT_FALSE(*googleAccounts::peekActive());
}

TEST_F(Renewal, KeptTokensAreRevokedLater) {
  using revocation::Queue;
  for (const char* token : {"one", "two"})
    ASSERT_TRUE(keptSignOuts::keep(Queue::google, {.refreshToken = SecretString(token)}));
  ASSERT_TRUE(keptSignOuts::keep(Queue::tarvLogin, {.refreshToken = SecretString("without an issuer")}));
  int announced = 0;
  test.set({{"TARV_TEST_GOOGLE_REVOKE_URL", "http://127.0.0.1:1/revoke"}});
  // This address must fail to connect. The first failure marks the server as silent, the second
  // entry is skipped, and both stay in the queue.
  revocation::sendEarlier(Queue::google, [&] { ++announced; }, {});
  EXPECT_EQ(keptSignOuts::read(Queue::google)->entries.size(), 2u);
  test.set(server.environment());
  for (const Queue queue : {Queue::google, Queue::google, Queue::tarvLogin})
    revocation::sendEarlier(queue, [&] { ++announced; }, {});
  // One call for the failed attempt, one for the Google queue that then empties, none for the same
  // queue once empty, and one for the tarv sign-in. That last entry can't be sent, yet it is
  // forgotten as hopeless.
  EXPECT_EQ(announced, 3);
  EXPECT_EQ(server.revoked(), (std::vector<std::string>{"one", "two"}));
  EXPECT_TRUE(keptSignOuts::read(Queue::tarvLogin)->entries.empty());
}

}  // namespace
}  // namespace tarv
