/*
 * Runs fetchTarget against a local scripted server, and checks the account header and how each
 * kind of failure is reported.
 */
#include "engine/usage/fetch.h"

#include <gtest/gtest.h>

#include "tests/support/scripted_model.h"

namespace tarv::usage {
namespace {

TEST(Usage, IsAskedOfTheAccountsProvider) {
  test::ScriptedModel server({});
  // The extra slash shows that baseOf cuts it; otherwise the server would be asked for "//me".
  setenv("TARV_TEST_CHATGPT_ORIGIN", (server.url() + "/").c_str(), 1);
  server.serve("/me", "{}", 403);
  const Request request{
      .target = Target::chatgpt, .path = "/me", .token = SecretString("t"), .accountId = "a"};
  EXPECT_EQ(fetchTarget(request, {})->status, 403);
  EXPECT_EQ(server.otherRequests()[0].header("chatgpt-account-id"), "a");
  // This body has 1048577 bytes, one more than 1 MiB.
  server.serve("/me", std::string((1 << 20) + 1, 'x'));
  EXPECT_EQ(fetchTarget(request, {}).error(), Error::BadResponse);
  setenv("TARV_TEST_CHATGPT_ORIGIN", "http://127.0.0.1:1", 1);
  EXPECT_EQ(fetchTarget(request, {}).error(), Error::Unavailable);
  CancelSource cancelled;
  cancelled.cancel();
  // The token is cancelled before the call, and Cancelled must come back as itself, not as
  // Unavailable.
  EXPECT_EQ(fetchTarget(request, cancelled.token()).error(), Error::Cancelled);
  unsetenv("TARV_TEST_CHATGPT_ORIGIN");
}

}  // namespace
}  // namespace tarv::usage
