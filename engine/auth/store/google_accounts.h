// The Google accounts that are signed in, kept in google-auth.json; one of them is in use.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/auth/store/locked_store.h"

namespace tarv {

struct GoogleAccount {
  std::string subject;  // the account's identity
  std::string email;
  std::string clientId;
  SecretString refreshToken;
  std::int64_t refreshTokenExpiresAt = 0;  // both in seconds since 1970
  SecretString accessToken;
  std::int64_t accessTokenExpiresAt = 0;
  SecretString dpopKey;   // proves to Google that the tokens are ours: dpop.h
  std::string dpopNonce;  // the last one that Google has asked for; may be empty
  std::vector<std::string> scopes;
};

struct GoogleAccounts {
  std::string active;  // the subject of the account in use
  std::vector<GoogleAccount> accounts;

  GoogleAccount* find(std::string_view subject);
  // Adds or replaces the account and takes it into use. GoogleSessionTooManyAccounts with 16 others.
  Result<> put(GoogleAccount account);
  // The next one takes the place of the account in use. False when there is none of that subject.
  bool remove(std::string_view subject);
};

namespace googleAccounts {

inline constexpr auth::StoreNames names{"google-auth.json", "google-auth.lock", "Google login"};
// Of a refresh token that came without an expiry: as long as Google takes it.
inline constexpr std::int64_t neverExpires = INT64_MAX;

// Nothing when nobody is signed in. Errors: InvalidGoogleSession, GoogleSessionTooLarge,
// GoogleSessionTooManyAccounts, InsecureAuthFile, CredentialStorageUnavailable.
Result<std::optional<GoogleAccounts>> load(const fs::Folder& home);
// The account in use, without the lock.
Result<std::optional<GoogleAccount>> peekActive();
// Without an account the file goes. Errors: as load, and those of the disk.
Result<> save(const auth::LockedStore& store, const GoogleAccounts& accounts);

}  // namespace googleAccounts

}  // namespace tarv
