/*
 * Checks which credentials may serve a provider, and how failed reads turn into what the user is
 * told. Both tests go through the two calls that need no store: isUsable takes the time as an
 * argument, and checkCredential takes a ready CredentialResolution, so nothing here reads a file
 * or a variable.
 */
#include "engine/auth/credential_check.h"

#include <gtest/gtest.h>

#include "engine/base/system/clock.h"

namespace tarv {
namespace {

using Kind = CredentialKind;

TEST(CredentialCheck, TakesOnlyWhatMayServeTheProvider) {
  // The longest account that is accepted: 1024 characters pass, and the case with one more fails.
  const std::string longest(1024, 'a');
  const struct {
    const char* what;
    ProviderKind provider;
    Credential credential;
    bool usable;
  } cases[] = {
      {"a key", ProviderKind::gateway, {.kind = Kind::aiGatewayApiKey, .secret = SecretString("k")}, true},
      {"without a secret", ProviderKind::gateway, {.kind = Kind::aiGatewayApiKey}, false},
      {"a connection without a key", ProviderKind::custom, {.kind = Kind::configured}, true},
      {"another provider's", ProviderKind::codex, {Kind::aiGatewayApiKey, SecretString("k")}, false},
      {"the host's", ProviderKind::codex, {Kind::hostManaged, SecretString("k")}, true},
      {"an account", ProviderKind::codex, {Kind::chatgptSubscription, SecretString("k"), longest}, true},
      {"too long", ProviderKind::codex, {Kind::chatgptSubscription, SecretString("k"), longest + "a"}, false},
      {"with a blank", ProviderKind::codex, {Kind::chatgptSubscription, SecretString("k"), "a b"}, false},
      {"no team", ProviderKind::gateway, {Kind::tarvLogin, SecretString("k")}, true},
      {"a team", ProviderKind::gateway, {Kind::tarvLogin, SecretString("k"), {}, {}, "my-team"}, true},
      {"no team's id", ProviderKind::gateway, {Kind::tarvLogin, SecretString("k"), {}, "a.b"}, false},
      {"expired", ProviderKind::custom, {.kind = Kind::configured, .refreshAtMs = 1000}, false},
      {"not yet expired", ProviderKind::custom, {.kind = Kind::configured, .refreshAtMs = 1001}, true},
  };
  // All cases run at time 1000. A credential due at 1000 has already expired and one due at 1001
  // has not, so the limit itself counts as expired.
  for (const auto& [what, provider, credential, usable] : cases) {
    EXPECT_EQ(auth::isUsable(credential, provider, 1000), usable) << what;
  }
}

TEST(CredentialCheck, TellsASignInThatIsMissingFromOneThatFailed) {
  // Gives the error of a resolution that holds a failure and no credential. None stands for a
  // success without a credential, where signing in again is the way out.
  const auto check = [](Error error, Kind kind) {
    CredentialResolution found;
    found.failure = {error, kind};
    const auto checked = auth::checkCredential(ProviderKind::google, std::move(found));
    EXPECT_FALSE(checked && *checked);
    return checked ? Error::None : checked.error();
  };
  EXPECT_EQ(check(Error::InvalidClient, Kind::tarvLogin), Error::None);
  // The same error has two outcomes: for the sign-in the session is damaged, for a key the storage
  // is unavailable. The provider is google throughout, so the failure's own kind decides.
  EXPECT_EQ(check(Error::InvalidGoogleSession, Kind::googleSubscription), Error::GoogleSessionDamaged);
  EXPECT_EQ(check(Error::InvalidGoogleSession, Kind::geminiApiKey), Error::CredentialStorageUnavailable);
  EXPECT_EQ(check(Error::GatewayEndpointKeyFileTooLarge, Kind::storedKey),
            Error::GatewayEndpointKeyFileTooLarge);
  EXPECT_EQ(check(Error::Cancelled, Kind::storedKey), Error::Cancelled);
  EXPECT_EQ(check(Error::TimedOut, Kind::tarvLogin), Error::CredentialTemporarilyUnavailable);
}

}  // namespace
}  // namespace tarv
