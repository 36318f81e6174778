/*
 * Runs the search for credentials against real files and variables in a home directory of its own.
 * The tests write key files or set variables through TestHome, then resolve again and see the
 * change at once, since nothing is kept between calls. The last test goes one layer up, to the
 * sentences that summarizeStatus makes of the same outcomes. Steps within a test build on each
 * other, so their order matters.
 */
#include "engine/auth/credentials.h"

#include <gtest/gtest.h>

#include "engine/auth/status.h"
#include "engine/config/settings/test_home.h"

namespace tarv {
namespace {

using Source = CredentialResolution::Source;

class Credentials : public testing::Test {
 protected:
  // HOME has to point to the test's directory before the first lookup, or the user's own keys
  // would be found.
  Credentials() { home.set("HOME", home.path()); }

  CredentialResolution resolve(ProviderKind kind, std::optional<CredentialKind> selected = {}) {
    // Dereferences without a check: resolveCredential fails only when cancelled or when a custom
    // connection is missing, and no test passes custom here.
    return *auth::resolveCredential({.provider = {kind, {}, {}}, .selected = selected});
  }

  TestHome home;
};

TEST_F(Credentials, TheGatewayTakesTheFirstSource) {
  const CredentialResolution nothing = resolve(ProviderKind::gateway);
  // Nothing found is not a failure. The two states below show that both sources were tried and
  // were empty.
  EXPECT_FALSE(nothing.credential || nothing.failure);
  EXPECT_EQ(nothing.savedLogin, Source::missing);
  EXPECT_EQ(nothing.storedKey, Source::missing);

  // The line break at the end is not part of the key and is gone when it is read back.
  ASSERT_TRUE(storedKey::write(storedKey::Key::gateway, SecretString("kept\n")));
  EXPECT_EQ(resolve(ProviderKind::gateway).credential->secret.view(), "kept");
  // A variable with nothing but blanks counts as unset, so the search goes on to the stored key.
  home.set("AI_GATEWAY_API_KEY", "  ");
  EXPECT_EQ(resolve(ProviderKind::gateway).credential->kind, CredentialKind::storedKey);
  home.set("AI_GATEWAY_API_KEY", "env");
  EXPECT_EQ(resolve(ProviderKind::gateway).credential->secret.view(), "env");
  EXPECT_EQ(resolve(ProviderKind::gateway, CredentialKind::storedKey).credential->secret.view(), "kept");
  // A Gemini key can't serve the gateway, so this choice is ignored and the first source in the
  // order wins. The next line is the contrast: tarvLogin does belong to the gateway, and although
  // two keys are there, neither replaces it.
  EXPECT_EQ(resolve(ProviderKind::gateway, CredentialKind::geminiApiKey).credential->secret.view(), "env");
  EXPECT_FALSE(resolve(ProviderKind::gateway, CredentialKind::tarvLogin).credential);
}

TEST_F(Credentials, KeyFilesThatOthersCanReadAreRefused) {
  // Mode 0644 lets others read the file. The search must report that instead of treating the key
  // as missing, and the probe gives unknown for the same reason.
  home.write(".tarv/gemini-api-key", "\n key \r\n", 0644);
  const CredentialResolution refused = resolve(ProviderKind::google);
  EXPECT_FALSE(refused.credential);
  EXPECT_EQ(refused.failure->error, Error::StoredKeyInsecure);
  EXPECT_EQ(auth::probeSource(CredentialKind::geminiApiKey), auth::Presence::unknown);
  (void)fs::deleteFile(fs::here, home.path(".tarv/gemini-api-key"));
  home.write(".tarv/gemini-api-key", "\n key \r\n");
  EXPECT_EQ(resolve(ProviderKind::google).credential->secret.view(), "key");
}

TEST_F(Credentials, KeysHaveALimit) {
  const std::string longest(storedKey::mostBytes, 'k');
  // One byte over the limit is refused on writing, so no key is stored that couldn't be read back.
  EXPECT_EQ(storedKey::write(storedKey::Key::gateway, SecretString(longest + "k")).error(),
            Error::StoredKeyWriteFailed);
  // A file may be one byte longer than the longest key, which leaves room for a final line break.
  // A second one makes it unreadable, although trimming would bring the key within the limit.
  home.write(".tarv/api-key", longest + "\n");
  EXPECT_EQ(resolve(ProviderKind::gateway).credential->secret.view().size(), longest.size());
  home.write(".tarv/api-key", longest + "\n\n");
  EXPECT_EQ(resolve(ProviderKind::gateway).failure->error, Error::StoredKeyUnreadable);
  EXPECT_EQ(resolve(ProviderKind::gateway).storedKey, Source::unreadable);
}

TEST_F(Credentials, TheStatusSaysWhatToDo) {
  const auto missing = [](const CredentialRequest& request) {
    // An empty text stands for nothing missing.
    return auth::summarizeStatus(request).missing.value_or("");
  };
  EXPECT_EQ(
      missing({}),
      "tarv needs access to Quorvel AI Gateway. Run tarv login to sign in, tarv login quorvel --api-key "
      "to use an API key, or set AI_GATEWAY_API_KEY.");
  EXPECT_EQ(missing({.provider = {ProviderKind::codex, {}, {}}}),
            "tarv needs a Codex subscription login for this model. Run tarv login codex.");
  // A bearer connection whose variable is unset: the advice has to name that variable and the
  // place where the connection is defined, which is a mod once modName is set.
  ConfiguredProvider connection{.name = "c", .auth = ConnectionAuth::bearer, .authEnv = "TEST_UNSET"};
  const CredentialRequest custom{.provider = {ProviderKind::custom, "c", {}}, .connection = &connection};
  EXPECT_EQ(missing(custom),
            "The configured provider credential is unavailable. Set TEST_UNSET, or check the connection's "
            "auth in ~/.tarv/settings.json; no other provider was selected.");
  connection.modName = "m";
  EXPECT_NE(missing(custom).find("auth in mod m; no"), std::string::npos);
  home.write(".tarv/gemini-api-key", "key", 0644);
  EXPECT_EQ(missing({.provider = {ProviderKind::google, {}, {}}}),
            "Saved credential storage is unavailable. Check the saved credential, then retry.");
  // A line break inside the value isn't trimmed away. The key is found but can't be sent, so the
  // advice is to check the variable, not to sign in.
  home.set("AI_GATEWAY_API_KEY", "two\nkeys");
  EXPECT_EQ(missing({}),
            "The API key holds a blank, a line break or another character that can't be sent. Check "
            "AI_GATEWAY_API_KEY.");
  home.set("AI_GATEWAY_API_KEY", "key");
  const CredentialStatus status = auth::summarizeStatus({});
  EXPECT_EQ(status.available, CredentialKind::aiGatewayApiKey);
  EXPECT_TRUE(status.gateway && !status.missing && !status.codex);
}

}  // namespace
}  // namespace tarv
