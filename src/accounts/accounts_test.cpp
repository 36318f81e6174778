// From a user's sign-in to the key or token that the engine sends.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/url.h"
#include "src/accounts/copilot.h"
#include "src/accounts/kimi.h"
#include "src/accounts/mimo.h"
#include "src/accounts/openrouter.h"
#include "src/config/files.h"
#include "src/config/keys.h"
#include "tests/support/oauth_server.h"
#include "tests/support/scripted_model.h"

namespace tarv::sign_ins {
namespace {

using testing::HasSubstr;

// Gives each test an empty home of its own and a scripted server, to which the variables point the
// services' addresses. Tests tell the server what to reply and then look at the requests it
// received.
class Accounts : public testing::Test {
 protected:
  // The folder and the server are members, so they exist before this body uses them.
  Accounts() {
    home::setOverride(folder.path());
    for (const char* name :
         {"TARV_TEST_OPENROUTER_URL", "TARV_TEST_KIMI_AUTH_URL", "TARV_TEST_GITHUB_API_URL"})
      setenv(name, server.url().c_str(), 1);
  }
  // Runs before the folder is destroyed, so home never points to a folder that is gone.
  ~Accounts() override { home::setOverride(""); }

  // What the engine reads when it runs the command, or "" when that failed.
  static std::string printed(int (*command)()) {
    testing::internal::CaptureStdout();
    const int status = command();
    const std::string text = testing::internal::GetCapturedStdout();
    // What a failed command printed is dropped, so a test can't tell it from silence.
    return status == 0 ? text : "";
  }

  TestFolder folder;
  test::ScriptedModel server{{}};
};

TEST_F(Accounts, OpenRouterGivesAKeyForTheCode) {
  server.serve("/api/v1/auth/keys", R"({"key":"or-key"})");
  std::string asked;
  std::jthread browser;
  // Plays the user's browser: it takes the callback address out of the page's address and calls
  // it. The requests run on a thread of their own, so browse can return before they are answered.
  const auto browse = [&](const std::string& url) {
    asked = url;
    const std::string back = test::parseFields(url.substr(url.find('?') + 1))["callback_url"];
    // The address is copied, since the thread outlives this call. The first request goes to a
    // wrong path beside the callback; its code must be ignored and the sign-in must keep waiting
    // for the second.
    browser = std::jthread([back] {
      (void)net::requestCancellable({.url = back.substr(0, back.rfind('/')) + "/forged?code=bad"}, 65536);
      (void)net::requestCancellable({.url = back + "?code=good"}, 65536);
    });
    return true;
  };
  const auto key = openrouter::sign_in_loopback(browse, {});
  ASSERT_TRUE(key) << key.error();
  EXPECT_EQ(key->view(), "or-key");
  EXPECT_THAT(asked, HasSubstr("code_challenge_method=S256"));
  // The expected text stops where the verifier begins, as its value isn't known here.
  EXPECT_THAT(server.otherRequests().back().body, HasSubstr(R"({"code":"good","code_verifier":")"));
}

// Refresh tokens are good for one use.
TEST_F(Accounts, KimiRenewsItsTokenOnce) {
  // Nobody has signed in yet, so there is no token to print.
  EXPECT_EQ(printed(kimi::print_token), "");
  // This token is good for another 60 seconds, yet print_token is expected to renew it already.
  const json::Object login{{"access_token", "old"}, {"refresh_token", "r-1"}, {"expires_in", 60}};
  ASSERT_TRUE(kimi::save_tokens(login));
  // The reply names no new refresh token, so the old one has to be kept; the last check looks for
  // it.
  server.serve("/api/oauth/token", R"({"access_token":"new","expires_in":3600})");
  testing::internal::CaptureStdout();
  {
    // Four callers want the token at once. One may spend the refresh token, and the others must
    // print what that one got. The end of the block joins the threads, so the output is complete
    // before it is read.
    std::vector<std::jthread> engines;
    for (int i = 0; i < 4; ++i) engines.emplace_back([] { EXPECT_EQ(kimi::print_token(), 0); });
  }
  const std::string line = "{\"token\":\"new\"}\n";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), line + line + line + line);
  // A second request would have used the same refresh token twice.
  ASSERT_EQ(server.otherRequests().size(), 1u);
  EXPECT_THAT(server.otherRequests()[0].body, HasSubstr("grant_type=refresh_token&refresh_token=r-1"));
  EXPECT_EQ(server.otherRequests()[0].header("X-Msh-Device-Id").size(), 32u);
  const auto kept = config::read_json_file(folder.path("kimi-oauth.json"));
  EXPECT_EQ(json::textMember(*kept, "refresh_token"), "r-1");
}

TEST_F(Accounts, KimiIsConnectedByACode) {
  // An interval of 0 lets the test ask for the token without a pause.
  server.serve(
      "/api/oauth/device_authorization",
      R"({"device_code":"d-1","user_code":"ABCD","verification_uri":"https://kimi.example/device","interval":0})");
  server.serve("/api/oauth/token", R"({"access_token":"good","refresh_token":"r","expires_in":3600})");
  std::string page, code;
  // The page and the code reach the user through these two callbacks; the test notes them in place
  // of showing them.
  const auto done = connect("kimi-code", {.browse =
                                              [&](const std::string& url) {
                                                page = url;
                                                return true;
                                              },
                                          .show_code = [&](const std::string& text) { code = text; }});
  ASSERT_TRUE(done) << done.error();
  EXPECT_EQ(page + " " + code, "https://kimi.example/device ABCD");
  // The tokens were saved by connect, so the command that the engine runs finds them.
  EXPECT_EQ(printed(kimi::print_token), "{\"token\":\"good\"}\n");
  const json::Value settings = config::read_settings();
  // Connecting also makes this the provider in the settings.
  EXPECT_EQ(json::textMember(settings, "provider"), "kimi-code");
}

TEST_F(Accounts, CopilotTakesATokenOfItsOwn) {
  EXPECT_EQ(printed(copilot::print_token), "");
  // The user's own GitHub token is stored as the provider's key; the engine gets a short-lived one
  // in exchange.
  ASSERT_TRUE(config::save_provider_key("copilot", "gh-token"));
  server.serve("/copilot_internal/v2/token", R"({"message":"No access"})", 403);
  // A refusal by the server must make the command fail, not print the stored token.
  EXPECT_EQ(printed(copilot::print_token), "");
  // In seconds since 1970, about 1000 seconds ahead, so the token is still good at the second
  // call.
  const std::string until = std::to_string(clock::nowMs() / 1000 + 1000);
  server.serve("/copilot_internal/v2/token", R"({"token":"short","expires_at":)" + until + "}");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(printed(copilot::print_token), "{\"token\":\"short\"}\n");
  // One request was refused and one granted. The call before any key was saved made none.
  ASSERT_EQ(server.otherRequests().size(), 2u) << "the second time it was kept";
  EXPECT_EQ(server.otherRequests()[1].header("Authorization"), "token gh-token");
}

TEST(Mimo, OpensWhatWasSealedForIt) {
  mimo::Key key;
  // A fixed key of the bytes 1, 2, 3 and so on, which the sealed text below was made for.
  for (std::size_t i = 0; i < key.size(); ++i) key[i] = static_cast<unsigned char>(i + 1);
  const std::string sealed =
      "E75P6uryBMf9M1j8nAByGIHRdCeBKCJ-xnTzf3_pe20JCQkJCQkJCQkJCQmZsLom_eWwtdDzgEW1E3kCZJbZnyULzcJZ5-"
      "EF9vptG0zR";
  // Padding and a line end after the text must make no difference.
  for (const std::string& text : {sealed, sealed + "==\n"}) {
    const auto reply = mimo::open_reply(key, text);
    ASSERT_TRUE(reply) << reply.error();
    EXPECT_EQ(json::textMember(*reply, "key"), "mimo-key");
  }
  std::string changed = sealed;
  // Picks a letter that differs from the one there, so the text is changed in any case.
  changed[70] = changed[70] == 'A' ? 'B' : 'A';
  const std::string nothing =
      "E75P6uryBMf9M1j8nAByGIHRdCeBKCJ-xnTzf3_pe20JCQkJCQkJCQkJCQknkrP2SzsQLqLRboKn-yvn";
  // Altered, cut off after 60 characters or just two characters long: the user gets the same
  // message.
  for (const std::string& text : {changed, nothing, sealed.substr(0, 60), std::string("+/")})
    EXPECT_EQ(mimo::open_reply(key, text).error(), "MiMo sent an unreadable reply");
  // This byte was 6. With a single byte of the key changed, the reply must not open.
  key[5] = 0;
  EXPECT_FALSE(mimo::open_reply(key, sealed));
}

}  // namespace
}  // namespace tarv::sign_ins
