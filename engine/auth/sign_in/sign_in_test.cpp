/*
 * Runs the sign-in flows and the sign-outs against a local OAuth server, with a test store in
 * place of the user's files. A flow's finish blocks until its browser comes back, so the fixture
 * plays the browser on a second thread while the test's own thread waits. Tests then look at three
 * places: what the flow returned, what page the browser got, and what the store or the server
 * holds afterwards.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/auth/oauth/revocation.h"
#include "engine/auth/sign_in/device_sign_in.h"
#include "engine/auth/sign_in/google_sign_in.h"
#include "engine/auth/sign_in/sign_out.h"
#include "engine/auth/sign_in/subscription_sign_in.h"
#include "engine/auth/store/test_sign_ins.h"
#include "engine/net/http.h"
#include "tests/support/oauth_server.h"

namespace tarv {
namespace {

using testing::HasSubstr;

// What the user's browser shows at an address.
std::string browse(const std::string& url, std::vector<net::Header> headers = {},
                   std::string method = "GET") {
  // Status and body are joined into one string, such as "404 ...", so that a test can match
  // either; a request that fails gives the error's name instead.
  net::Request request{.method = std::move(method), .url = url, .headers = std::move(headers)};
  const auto page = net::requestCancellable(request, 65536);
  return page ? std::to_string(page->head.status) + " " + page->body : std::string(errorName(page.error()));
}

// The server is declared before the store, so it is built first and goes last. Both exist when the
// constructor's body runs, which points the environment at the server.
class SignIn : public testing::Test {
 protected:
  SignIn() { test.set(server.environment()); }

  // Signs in while a browser does this.
  template <class Flow>
  auto finish(Flow& flow, const std::function<void()>& browser, const CancelToken& cancel = {}) {
    // The thread is joined when this function returns, after the flow's result is there. What the
    // browser wrote to a test's variables can therefore be read without a lock once finish is
    // back.
    std::jthread visitor(browser);
    return flow.finish(cancel);
  }

  test::OAuthServer server;
  TestSignIns test;
};

// A wrong path, a forged state and a POST each get a 404 and must not end the wait; the right
// address still succeeds after them.
TEST_F(SignIn, TheBrowserBringsCodexBack) {
  auto flow = SubscriptionSignIn::begin(Subscription::codex);
  ASSERT_TRUE(flow);
  const std::string back = server.returnAddress(flow->url());
  const std::string other = back.substr(0, back.find("/auth/"));
  std::string page;
  const auto done = finish(*flow, [&] {
    EXPECT_THAT(browse(other + "/favicon.ico"), HasSubstr("404"));
    EXPECT_THAT(browse(server.returnAddress(flow->url(), {}, "forged")), HasSubstr("404"));
    EXPECT_THAT(browse(back, {}, "POST"), HasSubstr("404"));
    page = browse(back);
  });
  // error() may only be called on a failure, hence the choice of Error::None for success.
  EXPECT_TRUE(done) << errorName(done ? Error::None : done.error());
  EXPECT_THAT(page, HasSubstr("200 <!doctype html>"));
  EXPECT_THAT(page, HasSubstr("Authorization complete"));
  const auto login = subscriptionLogin::peek(Subscription::codex);
  ASSERT_TRUE(login && *login);
  EXPECT_EQ((*login)->accountId, "account-1");
}

// Each provider has its own error for a refusal, and nothing is saved.
TEST_F(SignIn, TheUserMayDecline) {
  auto codex = SubscriptionSignIn::begin(Subscription::codex);
  const auto declined = finish(*codex, [&] { browse(server.returnAddress(codex->url(), "access_denied")); });
  EXPECT_EQ(declined.error(), Error::ChatGptAuthorizationFailed);
  auto google = GoogleSignIn::begin();
  const auto refused = finish(*google, [&] { browse(server.returnAddress(google->url(), "access_denied")); });
  EXPECT_EQ(refused.error(), Error::GoogleAccessDenied);
  EXPECT_FALSE(*subscriptionLogin::peek(Subscription::codex));
}

// A script's call from another origin begins with an OPTIONS request. That one must be answered
// without ending the wait, a foreign origin is turned away, and the GET from xAI's page completes
// the sign-in.
TEST_F(SignIn, XAisPageMayCallByScript) {
  auto flow = SubscriptionSignIn::begin(Subscription::grok);
  const std::string back = server.returnAddress(flow->url());
  const net::Header page("Origin", std::string_view("https://accounts.x.ai"));
  const net::Header method("Access-Control-Request-Method", std::string_view("GET"));
  const auto done = finish(*flow, [&] {
    EXPECT_THAT(browse(back, {page, method}, "OPTIONS"), HasSubstr("204"));
    EXPECT_THAT(browse(back, {net::Header("Origin", std::string_view("https://evil.example"))}),
                HasSubstr("404"));
    EXPECT_THAT(browse(back, {page}), HasSubstr("Authorization complete"));
  });
  EXPECT_TRUE(done);
}

// Both pastes are made before finish is called, so finish finds them waiting and needs no browser.
TEST_F(SignIn, ACodeCanBePasted) {
  auto flow = SubscriptionSignIn::begin(Subscription::grok);
  EXPECT_EQ(flow->pasteCode("two words").error(), Error::InvalidGrokAuthorizationCode);
  const std::string back = server.returnAddress(flow->url());
  // Takes what follows the last '=' of the address, so the code has to be its last parameter. The
  // blank and the line end around it test the trimming.
  ASSERT_TRUE(flow->pasteCode(" " + back.substr(back.rfind('=') + 1) + "\r\n"));
  EXPECT_TRUE(flow->finish({}));

  auto google = GoogleSignIn::begin();
  ASSERT_TRUE(google);
  const std::string address = server.returnAddress(google->url());
  // substr(4) drops "http", so only the scheme differs from the right address. Neither refused
  // paste may spoil the good one after them.
  EXPECT_EQ(google->pasteUrl("https" + address.substr(4)).error(), Error::InvalidGoogleCallbackUrl);
  EXPECT_EQ(google->pasteUrl(server.returnAddress(google->url(), {}, "forged")).error(),
            Error::GoogleOAuthStateMismatch);
  ASSERT_TRUE(google->pasteUrl(address));
  EXPECT_EQ(google->finish({}), "account-1@example.com");
  EXPECT_EQ((*googleAccounts::peekActive())->refreshTokenExpiresAt, googleAccounts::neverExpires);
}

// The server takes 300 ms to answer and the cancel comes after 100 ms, so it falls into the
// exchange of the code. The browser must still get a page, one that tells of the failure.
TEST_F(SignIn, ACancelledOneSavesNothing) {
  server.set({.delay = std::chrono::milliseconds(300)});
  auto flow = SubscriptionSignIn::begin(Subscription::codex);
  CancelSource cancel;
  std::string page;
  const auto done = finish(
      *flow,
      [&] {
        std::jthread impatient([&] {
          clock::sleepMs(100);
          cancel.cancel();
        });
        page = browse(server.returnAddress(flow->url()));
      },
      cancel.token());
  EXPECT_EQ(done.error(), Error::Cancelled);
  EXPECT_THAT(page, HasSubstr("Authorization failed"));
  EXPECT_FALSE(*subscriptionLogin::peek(Subscription::codex));
}

TEST_F(SignIn, ADeviceWaitsForItsUser) {
  server.set({.pendingPolls = 1, .teams = 2});
  auto flow = DeviceSignIn::begin({});
  ASSERT_TRUE(flow) << errorName(flow.error());
  EXPECT_EQ(flow->userCode(), "ABCD-1234");
  ASSERT_TRUE(flow->awaitApproval({}));
  const auto teams = flow->loadTeams({});
  ASSERT_EQ(teams->size(), 2u);
  // Nothing is saved yet, so no team is found; after save the same call finds team_2 through the
  // saved login.
  EXPECT_EQ(teams::findKept(*teams), nullptr);
  ASSERT_TRUE(flow->save(&(*teams)[1], {}));
  EXPECT_EQ((*savedLogin::peek())->teamId, "team_2");
  EXPECT_EQ(teams::findKept(*teams)->id, "team_2");

  server.set({.refusal = "access_denied"});
  EXPECT_EQ(DeviceSignIn::begin({})->awaitApproval({}).error(), Error::AccessDenied);
  // An issuer that is not on this machine is refused as a setting; one on a port where nothing
  // listens passes that check and fails at the connection.
  test.set({{"TARV_TEST_OAUTH_ISSUER_URL", "https://issuer.example"}});
  EXPECT_EQ(DeviceSignIn::begin({}).error(), Error::InvalidE2EOAuthIssuer);
  test.set({{"TARV_TEST_OAUTH_ISSUER_URL", "http://127.0.0.1:1"}});
  EXPECT_EQ(DeviceSignIn::begin({}).error(), Error::ConnectionRefused);
}

TEST_F(SignIn, SigningOutRevokesTheTokens) {
  const std::string token = server.issueRefreshToken();
  test.signIn(server.url(), token, 3600);
  test.signIn(Subscription::grok, "grok-token", 3600);
  int announced = 0;
  const auto announce = [&] { ++announced; };
  const auto out = signOut::gateway(announce, {});
  ASSERT_TRUE(out && out->removed);
  EXPECT_EQ(out->revocation, revocation::SignOut::revoked);
  // The access token is revoked before the refresh token.
  EXPECT_EQ(server.revoked(), (std::vector<std::string>{"old-access", token}));
  EXPECT_FALSE(signOut::gateway(announce, {})->removed);
  // With nobody at the revocation address the token has to stay in the queue for a later try.
  test.set({{"TARV_TEST_GROK_REVOKE_URL", "http://127.0.0.1:1/revoke"}});
  EXPECT_EQ(signOut::subscription(Subscription::grok, announce, {})->revocation,
            revocation::SignOut::tryLater);
  EXPECT_EQ(keptSignOuts::read(revocation::Queue::grok)->entries.size(), 1u);
  test.home.write(".tarv/chatgpt-auth.json", "damaged");
  EXPECT_EQ(signOut::subscription(Subscription::codex, announce, {})->revocation,
            revocation::SignOut::unconfirmed);
  // Only the first gateway sign-out and the one from Grok get as far as the network. The second
  // gateway call finds nothing to remove, and the damaged file yields no token to revoke.
  EXPECT_EQ(announced, 2);
}

}  // namespace
}  // namespace tarv
