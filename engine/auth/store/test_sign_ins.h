// For tests of sign-ins: a home folder of their own, and variables that are set until the end.
#pragma once

#include <cstdlib>

#include "engine/auth/store/google_accounts.h"
#include "engine/auth/store/saved_login.h"
#include "engine/auth/store/subscription_login.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"

namespace tarv {

class TestSignIns {
 public:
  TestSignIns() {
    (void)fs::makeDir(home.folder(), ".tarv", 0755);  // as mkdir makes it: others may look, but not write
    set({{"HOME", home.path()}});
  }
  ~TestSignIns() {
    for (const std::string& name : variables_) unsetenv(name.c_str());
  }
  TestSignIns(const TestSignIns&) = delete;

  void set(const env::Map& variables) {
    for (const auto& [name, value] : variables) {
      setenv(name.c_str(), value.c_str(), 1);
      variables_.push_back(name);
    }
  }

  // Signs in without a server. The token expires in so many seconds.
  void signIn(const std::string& issuer, const std::string& refreshToken, std::int64_t seconds) const {
    const SavedLogin login{.issuer = issuer,
                           .clientId = "client",
                           .accessToken = SecretString("old-access"),
                           .refreshToken = SecretString(refreshToken),
                           .expiresAtMs = clock::nowMs() + seconds * 1000,
                           .tokenType = "Bearer",
                           .teamId = "team_1"};
    (void)savedLogin::save(*auth::LockedStore::make(savedLogin::names), login);
  }
  void signIn(Subscription which, const std::string& refreshToken, std::int64_t seconds) const {
    const SubscriptionLogin login{SecretString("old-access"), SecretString(refreshToken),
                                  clock::nowMs() + seconds * 1000, "account-1"};
    (void)subscriptionLogin::save(which, *auth::LockedStore::make(subscriptionLogin::names(which)), login);
  }

  const TestFolder home;

 private:
  std::vector<std::string> variables_;
};

}  // namespace tarv
