#include "engine/auth/command_auth.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/auth/sign_in_helper.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/config/connections/provider_definition.h"

namespace tarv {
namespace {

TEST(SignInHelper, PrintsATokenWithItsHeaders) {
  const auto read = auth::readHelperToken(
      R"({"token": "a\/b", "expires_at": 1790000000, "headers": {"X-Team": "blue sky", "X-Empty": ""}, "more": 1})"
      "\n");
  ASSERT_TRUE(read);
  EXPECT_EQ(read->secret.view(), "a/b");
  EXPECT_EQ(read->expiresAt, 1790000000);
  ASSERT_EQ(read->headers.size(), 2u);
  EXPECT_EQ(read->headers[0].value.view(), "blue sky");

  const std::pair<std::string, Error> refused[] = {
      {"", Error::NotJson},
      {"[]", Error::NotAnObject},
      {R"({"token": 1})", Error::MissingToken},
      {R"({"token": "a b"})", Error::BadToken},
      {R"({"token": ""})", Error::BadToken},
      {R"({"token": "t", "expires_at": null})", Error::BadExpiry},
      {R"({"token": "t", "expires_at": 1.5})", Error::BadExpiry},
      {R"({"token": "t", "expires_at": 1099511627776})", Error::BadExpiry},
      {R"({"token": "t", "headers": {"AUTHORIZATION": "x"}})", Error::BadHeaders},
      {R"({"token": "t", "headers": {"X-A": "1", "x-a": "2"}})", Error::BadHeaders},
      {R"({"token": "t", "headers": {"X_A": "1"}})", Error::BadHeaders},
      {R"({"token": "t", "headers": {"X-A": "1\r\nX-B: 2"}})", Error::BadHeaders},
  };
  for (const auto& [output, error] : refused)
    EXPECT_EQ(auth::readHelperToken(output).error(), error) << output;
}

class CommandTokensTest : public testing::Test {
 protected:
  // A connection whose helper is this shell script, run in the test's folder.
  ConfiguredProvider connection(const std::string& script) const {
    return {.name = "c",
            .baseUrl = "https://example.com",
            .auth = ConnectionAuth::command,
            .authCommand = {"sh", "-c", script},
            .modFolder = folder.path()};
  }
  static CallControl within(int milliseconds) {
    return {.deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds)};
  }
  std::size_t runs() const { return folder.read("runs").size(); }

  TestFolder folder;
  CommandAuth tokens;
};

TEST_F(CommandTokensTest, OneRunServesAllUntilTheTokenIsRefused) {
  const ConfiguredProvider c =
      connection(R"(printf x >> runs; sleep 0.1; echo "{\"token\": \"t$(wc -c < runs)\"}")");
  const ConnectionDigest digest = connections::configuredProviderDigest(c);
  std::vector<std::jthread> callers;
  for (int i = 0; i < 4; ++i) {
    callers.emplace_back([&] {
      const auto token = tokens.obtain(c, {});
      EXPECT_TRUE(token && token->generation == 1 && token->secret.view().starts_with("t"));
    });
  }
  callers.clear();
  EXPECT_EQ(runs(), 1u);

  tokens.refuse(digest, 0);
  EXPECT_EQ(tokens.obtain(c, {})->generation, 1u);
  tokens.refuse(digest, 1);
  EXPECT_EQ(tokens.obtain(c, {})->generation, 2u);
  tokens.refuse(digest, 1);  // late news of the old one
  EXPECT_EQ(tokens.obtain(c, {})->generation, 2u);
  EXPECT_EQ(runs(), 2u);
}

TEST_F(CommandTokensTest, ATokenThatSoonExpiresServesOnlyThoseWhoWaited) {
  const std::string soon = std::to_string(clock::nowMs() / 1000 + 30);
  const ConfiguredProvider c =
      connection("printf x >> runs; echo '{\"token\": \"t\", \"expires_at\": " + soon + "}'");
  EXPECT_EQ(tokens.obtain(c, {})->generation, 1u);
  EXPECT_EQ(tokens.obtain(c, {})->generation, 2u);
}

TEST_F(CommandTokensTest, FailuresAreKeptForTheUser) {
  const std::pair<std::string, std::string> cases[] = {
      {"echo '  denied\x1b\r' >&2; echo more >&2; exit 2", "the helper exited with status 2: denied\\x1b"},
      {"echo refused: Authorization: Bearer abcdefghijklmnop1234567890 >&2; exit 1",
       "the helper exited with status 1: refused: Authorization: [redacted]"},
      {"kill -9 $$", "the helper was stopped by signal 9"},
      {"true", "the helper did not print a valid token: NotJson"},
      {"head -c 16385 /dev/zero", "the helper printed more output than tarv reads"},
  };
  for (const auto& [script, text] : cases) {
    const ConfiguredProvider c = connection(script);
    EXPECT_EQ(tokens.obtain(c, {}).error(), Error::HelperFailed) << script;
    EXPECT_EQ(tokens.failure(c), text);
  }
}

TEST_F(CommandTokensTest, TheLastToGiveUpEndsTheHelper) {
  const ConfiguredProvider c = connection(
      R"(printf x >> runs; [ -e ready ] && echo '{"token": "t"}' || { sleep 60; echo late > late; })");
  EXPECT_EQ(tokens.obtain(c, within(0)).error(), Error::Timeout);
  EXPECT_EQ(tokens.obtain(c, within(200)).error(), Error::Timeout);
  CancelSource cancel;
  std::jthread canceller([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    cancel.cancel();
  });
  EXPECT_EQ(tokens.obtain(c, {.cancel = cancel.token()}).error(), Error::Cancelled);
  EXPECT_EQ(runs(), 2u);
  folder.write("ready", "");
  EXPECT_EQ(tokens.obtain(c, {})->generation, 1u);
  EXPECT_EQ(tokens.failure(c), std::nullopt);
}

TEST_F(CommandTokensTest, WhoGivesUpTakesNothingFromTheOthers) {
  const ConfiguredProvider c =
      connection(R"(printf x >> runs; while [ ! -e ready ]; do sleep 0.01; done; echo '{"token": "t"}')");
  std::jthread patient([&] { EXPECT_TRUE(tokens.obtain(c, within(10000))); });
  while (runs() != 1) std::this_thread::yield();
  EXPECT_EQ(tokens.obtain(c, within(50)).error(), Error::Timeout);
  folder.write("ready", "");
  patient.join();
  EXPECT_EQ(runs(), 1u);
}

TEST_F(CommandTokensTest, TheTableHoldsAllConfiguredConnections) {
  for (std::size_t i = 0; i < mostConfiguredProviders; ++i)
    (void)tokens.obtain(connection("exit " + std::to_string(i)), within(0));
  EXPECT_EQ(tokens.obtain(connection("exit x"), within(0)).error(), Error::TooManyConnections);
  EXPECT_EQ(tokens.obtain(connection("exit 1"), {}).error(), Error::HelperFailed);
}

}  // namespace
}  // namespace tarv
