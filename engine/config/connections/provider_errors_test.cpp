/*
 * Checks the sentences that describeConfigError builds. Each test first puts the cause into a
 * settings file or a variable of its test home, then asks about an error code. No run has to fail
 * for this, because the function gets only the code and looks at settings and environment again.
 * Where that look finds no matching cause, the expected answer is nothing.
 */
#include "engine/config/connections/provider_errors.h"

#include <gtest/gtest.h>

#include "engine/config/settings/test_home.h"

namespace tarv::connections {
namespace {

class ProviderErrors : public testing::Test {
 protected:
  // HOME names the test's own folder, which the expected sentences show as ~.
  ProviderErrors() { home.set("HOME", home.path()); }

  // A settings file with this many connections; each has a header and a sign-in command.
  void writeConnections(int count) {
    std::string text = R"({"providers": {)";
    for (int i = 0; i < count; ++i) {
      text +=
          (i > 0 ? ", \"c" : "\"c") + std::to_string(i) +
          R"(": {"protocol": "openai-responses", "base_url": "https://example.com", )"
          R"("auth": {"type": "command", "command": ["get\u001btoken"]}, "headers": {"X-Team": {"env": "TEST_TEAM"}}})";
    }
    home.writeSettings(text + "}}");
  }

  TestHome home;
};

TEST_F(ProviderErrors, FindTheKeyAgain) {
  home.writeSettings(R"({"providers": {"local": {"protocol": "openai-responses", "base_url": "ftp://x"}}})");
  EXPECT_EQ(
      describeConfigError(Error::InsecureBaseUrl),
      "~/.tarv/settings.json: providers.local.base_url: base_url uses https, or http only for localhost, "
      "127.0.0.1, or [::1]");
  // The only fault in the file is the ftp URL, so asking about another rule must not borrow its
  // path.
  EXPECT_EQ(describeConfigError(Error::InvalidHeader), std::nullopt);
  EXPECT_EQ(describeConfigError(Error::FileNotFound), std::nullopt);
}

TEST_F(ProviderErrors, NameTheProviderThatWasChosen) {
  home.writeSettings(R"({"provider": "openai"})");
  EXPECT_TRUE(
      describeConfigError(Error::UnknownConfiguredProvider)->starts_with("unknown provider openai; "));
  // The variable outranks the openai of the file, so the sentence must name the variable's text.
  home.set("TARV_PROVIDER", "open ai");
  EXPECT_TRUE(describeConfigError(Error::InvalidProviderValue)->starts_with("unknown provider open ai; "));
}

TEST_F(ProviderErrors, CountHeadersThatCannotBeSent) {
  constexpr Error error = Error::MissingConfiguredProviderHeader;
  writeConnections(1);
  EXPECT_EQ(describeConfigError(error),
            "the header X-Team of connection c0 reads TEST_TEAM, which is not set; set it, or remove the "
            "header from "
            "~/.tarv/settings.json");
  // One byte over the 16384 that the sentence quotes.
  home.set("TEST_TEAM", std::string(16385, 'x'));
  EXPECT_EQ(describeConfigError(error),
            "the header X-Team of connection c0 reads TEST_TEAM, whose value is longer than 16384 bytes; "
            "shorten it");
  home.set("TEST_TEAM", "a\tb");
  // All five headers read the same bad variable. Three are spelled out and the other two are only
  // counted, as "2 more".
  writeConnections(5);
  const std::string item = " reads TEST_TEAM, whose value has a character a header can't carry";
  EXPECT_EQ(
      describeConfigError(error),
      "5 headers can't be sent: X-Team of connection c0" + item + "; X-Team of connection c1" + item +
          "; X-Team of connection c2" + item +
          " (2 more). Set or fix each variable, or remove its header from ~/.tarv/settings.json or its mod");
  // The settings still name the variable, but its value can now be sent, so no cause is left to
  // tell.
  home.set("TEST_TEAM", "fine");
  EXPECT_EQ(describeConfigError(error), std::nullopt);
}

TEST_F(ProviderErrors, NameTheCommandThatFailed) {
  writeConnections(2);
  // Both connections have the same command, and only c1 has a failure to report, so the sentence
  // must pass over c0. The command's control character must come out as visible \x1b.
  const auto text = describeConfigError(
      Error::ConfiguredCommandAuthFailed,
      [](const ConfiguredProvider& provider) -> std::optional<std::string> {
        return provider.name == "c1" ? std::optional<std::string>("no token") : std::nullopt;
      });
  EXPECT_EQ(text,
            "the sign-in command of connection c1 (get\\x1btoken) failed: no token; run it yourself to sign "
            "in, or fix "
            "providers.c1.auth.command in ~/.tarv/settings.json");
}

}  // namespace
}  // namespace tarv::connections
