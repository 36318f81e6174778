// Signing in to an MCP server, from the first refusal to the last revocation, against a scripted
// authorization server.
#include <gmock/gmock.h>

#include <thread>

#include "engine/auth/store/test_sign_ins.h"
#include "engine/mcp/sign_in/challenge.h"
#include "engine/mcp/sign_in/login_keeper.h"
#include "engine/mcp/sign_in/login_record.h"
#include "engine/mcp/sign_in/sign_in.h"
#include "engine/mcp/sign_in/sign_out.h"
#include "engine/net/http.h"
#include "tests/support/oauth_server.h"

namespace tarv {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

// Fixture with one scripted server, a test home and one entry for that server. The keeper, the
// saved login and the browser visit all concern the same entry in "/w". Tests change entry.url or
// the server's settings midway, so the order of their lines matters. The server is declared first
// and so outlives the keeper.
class McpLogins : public testing::Test {
 protected:
  McpLogins() {
    test.set(server.environment());
    entry.name = "docs";
    entry.transport = McpTransport::http;
    entry.url = server.mcpUrl();
  }

  // The page's answer is dropped, because what counts is what the sign-in itself reports.
  static void browse(const std::string& url) { (void)net::requestCancellable({.url = url}, 65536); }

  // Signs in while the user's browser goes to what `answer` makes of the sign-in address. Empty: all went
  // well.
  std::string signIn(const std::function<std::string(const std::string& url)>& answer) {
    // begin() has to come first, since the address that the browser visits comes from it. Its
    // error is returned as text, so tests compare one string whichever step failed.
    auto signIn = McpSignIn::begin(entry, "/w", {});
    if (!signIn) return signIn.error();
    url = signIn->url();
    // The visit needs a thread of its own, as finish() is what waits for its result. The thread is
    // joined on return, before signIn and the referenced answer go away.
    std::jthread visitor([&] { browse(answer(url)); });
    const auto done = signIn->finish({});
    // A login that was granted but not saved counts as a problem here too, so an empty string
    // means both steps worked.
    return done ? done->saveProblem : done.error();
  }
  std::string signIn() {
    return signIn([&](const std::string& address) { return server.returnAddress(address); });
  }

  std::optional<McpLogin> saved() { return mcpLogins::find(mcpLogins::ownerOf(entry, "/w")).value(); }
  std::string authorization() {
    const auto value = keeper.authorization(entry, {});
    return value ? std::string(value->view()) : "(none)";
  }
  // The current header is passed as the refused one. An older header could be answered with a
  // token that the keeper already has, without asking the server.
  McpAuthorizer::Renewal renew(int status, const std::string& challenge) {
    return keeper.renew(entry, status, challenge, SecretString(authorization()), {});
  }

  test::OAuthServer server;
  TestSignIns test;
  McpServerConfig entry;
  McpLoginKeeper keeper{"/w"};
  std::string url;
};

TEST_F(McpLogins, TheBrowserSignsIn) {
  ASSERT_EQ(signIn(), "");
  const test::Fields asked = test::parseFields(std::string_view(url).substr(url.find('?') + 1));
  EXPECT_EQ(asked.at("scope"), "read offline_access");
  EXPECT_EQ(asked.at("resource"), server.mcpUrl());
  EXPECT_EQ(authorization(), "Bearer " + std::string(saved()->accessToken.view()));

  // The login belongs to this address of this server alone.
  entry.url = server.url() + "/other";
  // The owner is made from the entry, so a changed address looks for a different login and finds
  // none.
  EXPECT_EQ(authorization(), "(none)");
}

TEST_F(McpLogins, ServersOfTheOldKindSignInThemselves) {
  server.set({.describesMcp = false});
  EXPECT_EQ(signIn(), "");
  // The server doesn't describe its MCP side here, so the saved login names no resource.
  EXPECT_EQ(saved()->resource, "");
}

TEST_F(McpLogins, WhatComesBackWrongSignsNobodyIn) {
  EXPECT_THAT(
      signIn([&](const std::string& address) { return server.returnAddress(address, "access_denied"); }),
      HasSubstr("the sign-in page returned an error (access_denied)"));
  // A forged answer is passed over; the right one still counts.
  EXPECT_EQ(signIn([&](const std::string& address) {
              // The forged answer is visited before the right address is returned, so it arrives
              // first and must not end the sign-in.
              browse(server.returnAddress(address, {}, "forged"));
              return server.returnAddress(address);
            }),
            "");
  EXPECT_EQ(signIn([&](const std::string& address) {
              // Only the issuer is foreign here; the rest of the address is the right one.
              return server.returnAddress(address) + "&iss=https://e.vil";
            }),
            "the answer that came back wasn't for this sign-in");
  // The browser's part succeeds now, and the refusal comes when tokens are asked for.
  server.set({.refusal = "invalid_grant"});
  EXPECT_EQ(signIn(), "it didn't accept the sign-in (invalid_grant)");

  entry.url = server.url() + "/elsewhere";  // nobody there speaks of signing in
  // set() replaces all settings, so the refusal from above is gone too; otherwise the next sign-in
  // would fail.
  server.set({.describesMcp = false});
  EXPECT_EQ(signIn(), "");  // but the server itself may do it
  entry.url = "http://127.0.0.1:1/mcp";
  EXPECT_EQ(signIn(), "tarv couldn't find how to sign in to it");
}

TEST_F(McpLogins, ManyTarvsRenewALoginOnce) {
  // A lifetime of 0 makes the first token stale at once, so the next authorization() has to renew
  // it.
  server.set({.lifetime = 0});
  ASSERT_EQ(signIn(), "");
  const std::string old(saved()->accessToken.view());
  // The delay lets the six renewals overlap. The lifetime is back at its default, or the renewed
  // token would be stale as well and be renewed again.
  server.set({.delay = std::chrono::milliseconds(100)});
  // The strings exist before the threads start, since each thread writes through a reference to
  // its own.
  std::vector<std::string> got(6);
  {
    // Leaving this block joins the threads, so the results are complete when they are checked.
    std::vector<std::jthread> tarvs;
    for (std::string& each : got) {
      tarvs.emplace_back([&] {
        // A keeper for each thread stands for a separate tarv, which can learn of the renewal only
        // through what they share.
        McpLoginKeeper other("/w");
        const auto value = other.authorization(entry, {});
        each = value ? std::string(value->view()) : "(none)";
      });
    }
  }
  EXPECT_EQ(server.count("refresh_token"), 1);
  EXPECT_THAT(got, testing::Each("Bearer " + std::string(saved()->accessToken.view())));
  EXPECT_NE(saved()->accessToken.view(), old);
}

TEST_F(McpLogins, ARefusedTokenIsReplacedOrGivenUp) {
  ASSERT_EQ(signIn(), "");
  server.expireAccessTokens();
  const std::string old = authorization();
  const auto renewed = renew(401, "Bearer error=\"invalid_token\"");
  ASSERT_TRUE(renewed.authorization);
  EXPECT_NE(renewed.authorization->view(), old);
  // Another tarv was refused with the old one: it gets what there is.
  const auto other = keeper.renew(entry, 401, "", SecretString(old), {});
  EXPECT_EQ(other.authorization, renewed.authorization);
  // Still one: the second caller got the renewed token without another request.
  EXPECT_EQ(server.count("refresh_token"), 1);

  server.set({.brokenAnswers = 1});
  const auto passing = renew(401, "");
  EXPECT_THAT(passing.problem, HasSubstr("the sign-in server didn't answer; tarv tries again"));
  // An answer that fails in passing must leave the login in place, because its refresh token may
  // still be good.
  EXPECT_TRUE(passing.passing && saved());
  // invalid_grant is a final code in tokens.cpp, so this time the login is removed.
  server.set({.refusal = "invalid_grant"});
  const std::string reason = "The sign-in server refused to renew the saved login (invalid_grant)";
  EXPECT_EQ(renew(401, "").problem, reason);
  EXPECT_FALSE(saved());
  EXPECT_EQ(keeper.renew(entry, 401, "", {}, {}).problem, reason);  // so that the next tarv can tell, too
}

// The server takes each refresh token once: what it gives for one must not get lost.
TEST_F(McpLogins, ARenewalIsKeptThoughNobodyWaitsForIt) {
  ASSERT_EQ(signIn(), "");
  const std::string old = authorization();
  // The user gives up after 100 ms while the server takes 300, so the cancel falls in the middle
  // of the request.
  server.set({.delay = std::chrono::milliseconds(300)});
  CancelSource cancel;
  std::jthread user([&] {
    (void)CancelToken().waitFor(100);
    cancel.cancel();
  });
  (void)keeper.renew(entry, 401, "", SecretString(old), {.cancel = cancel.token()});
  // Counted before authorization() is called, so that the one request is surely the cancelled
  // renewal.
  EXPECT_EQ(server.count("refresh_token"), 1);
  EXPECT_NE(authorization(), old);
}

TEST_F(McpLogins, ARenewalThatTheDiskDoesNotTakeIsKeptAndTold) {
  ASSERT_EQ(signIn(), "");
  const std::string old = authorization();
  const fs::Folder folder = *fs::openDir(test.home.folder(), ".tarv/mcp-credentials");
  {
    // Holding the lock keeps the renewed login from being written, yet the renewal must still hand
    // out its new token.
    const auto busy = fs::acquireLockFile(folder, "credentials-v3.lock", 0);
    ASSERT_TRUE(busy && renew(401, "").authorization);
  }
  EXPECT_THAT(keeper.takeNotice(), HasSubstr("another tarv kept it busy"));
  // A notice is given once; taking it clears it.
  EXPECT_EQ(keeper.takeNotice(), "");
  // The file still has the old token, so the new one lives in the keeper alone until the lock is
  // free.
  EXPECT_EQ("Bearer " + std::string(saved()->accessToken.view()), old);
  const std::string renewed = authorization();  // which also saves it
  EXPECT_NE(renewed, old);
  EXPECT_EQ("Bearer " + std::string(saved()->accessToken.view()), renewed);
}

TEST_F(McpLogins, WhoSignedOutDuringARenewalStaysSignedOut) {
  ASSERT_EQ(signIn(), "");
  const SecretString old(authorization());
  server.set({.delay = std::chrono::milliseconds(500)});
  // The login is removed after 150 ms, while the renewal waits 500 for its answer. Saving that
  // answer would sign the user in again.
  std::jthread user([&] {
    (void)CancelToken().waitFor(150);
    (void)mcpLogins::remove(mcpLogins::ownerOf(entry, "/w"));
  });
  EXPECT_FALSE(keeper.renew(entry, 401, "", old, {}).authorization);
  EXPECT_FALSE(saved());
}

TEST_F(McpLogins, MoreAccessIsAskedForAtTheNextSignIn) {
  ASSERT_EQ(signIn(), "");
  const auto refused = renew(403, "Bearer error=\"insufficient_scope\", scope=\"read write\"");
  EXPECT_EQ(refused.problem, "docs asks for more access");
  ASSERT_EQ(signIn(), "");
  // The scopes add up: "read offline_access" from before and "read write" from the refusal give
  // three, with "read" named once.
  EXPECT_THAT(url, HasSubstr("scope=read%20offline_access%20write"));
}

TEST_F(McpLogins, SigningOutRevokes) {
  ASSERT_EQ(signIn(), "");
  // Copied now, because the record is gone after the sign-out.
  const std::string token(saved()->refreshToken.view());
  const McpLoginOwner owner = mcpLogins::ownerOf(entry, "/w");
  const auto out = mcpLogins::signOut(owner, {});
  ASSERT_TRUE(out);
  EXPECT_TRUE(out->removed && out->revocable);
  EXPECT_EQ(out->revocation, revocation::SignOut::revoked);
  EXPECT_THAT(server.revoked(), Contains(token));
  EXPECT_FALSE(saved());
  EXPECT_FALSE(mcpLogins::signOut(owner, {})->removed);
}

TEST_F(McpLogins, ADamagedFileIsLeftAlone) {
  ASSERT_EQ(signIn(), "");
  const std::string path = ".tarv/mcp-credentials/credentials-v3.json";
  // This is valid JSON, so parsing alone can't be what rejects it.
  test.home.write(path, R"({"version":3,"servers":[]})");
  EXPECT_EQ(authorization(), "(none)");
  EXPECT_EQ(signIn(),
            "~/.tarv/mcp-credentials/credentials-v3.json couldn't be written: a newer tarv saved it, or it's "
            "damaged");
  EXPECT_EQ(test.home.read(path), R"({"version":3,"servers":[]})");
}

TEST(BearerChallenge, IsReadWhereverItStands) {
  const auto challenge = mcp_oauth::parseChallenge(
      R"(Basic realm="a, b", BEARER Scope="read  write read", error = insufficient_scope, )"
      R"(error_description="say \"please\"", resource_metadata="https://a/b", Digest scope="no")");
  // The doubled blank gives no empty scope, the second "read" is dropped, and the scope of the
  // Digest challenge isn't mixed in.
  EXPECT_THAT(challenge.scopes, ElementsAre("read", "write"));
  EXPECT_TRUE(challenge.wantsMoreAccess());
  EXPECT_EQ(challenge.description, "say \"please\"");
  EXPECT_EQ(challenge.resourceMetadata, "https://a/b");
  // Broken or empty headers must give no scopes rather than half-read ones.
  for (const char* odd : {"", "Bearer", "Bearer scope=", "Bearer scope=\"", "=,\"=", "Bearer a==, scope"}) {
    EXPECT_TRUE(mcp_oauth::parseChallenge(odd).scopes.empty()) << odd;
  }
}

TEST(LoginRecord, GoesToNobodyElse) {
  McpLogin login{.accessToken = SecretString("a"), .tokenEndpoint = "https://auth.example/token"};
  EXPECT_TRUE(mcpLogins::parseRecord(mcpLogins::writeRecord(login), "https://mcp.example/"));
  // The record is the same but for its token endpoint. Reading it back must fail, so that the
  // login's tokens aren't sent there.
  login.tokenEndpoint = "http://169.254.169.254/token";
  EXPECT_FALSE(mcpLogins::parseRecord(mcpLogins::writeRecord(login), "https://mcp.example/"));
}

}  // namespace
}  // namespace tarv
