// The sign-in to the maker's gateway, kept in auth.json.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/auth/store/locked_store.h"

namespace tarv {

struct SavedLogin {
  std::string issuer;
  std::string clientId;
  SecretString accessToken;
  SecretString refreshToken;
  std::int64_t expiresAtMs = 0;  // since 1970
  std::string scope;             // as granted; may be empty
  std::string tokenType;
  std::optional<std::string> teamSlug;  // of the gateway team that pays
  std::optional<std::string> teamId;
};

namespace savedLogin {

inline constexpr auth::StoreNames names{"auth.json", "auth.lock", "tarv login"};

// Error: InvalidAuthSession.
Result<SavedLogin> parse(const SecretString& text);
std::string serialize(const SavedLogin& login);

// Nothing when nobody is signed in. Errors: InvalidAuthSession, InsecureAuthFile,
// CredentialStorageUnavailable.
Result<std::optional<SavedLogin>> load(const fs::Folder& home);
// Without the lock: the file is only ever replaced whole.
Result<std::optional<SavedLogin>> peek();
Result<> save(const auth::LockedStore& store, const SavedLogin& login);

}  // namespace savedLogin

}  // namespace tarv
