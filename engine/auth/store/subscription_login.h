// The sign-ins to a ChatGPT and to a Grok subscription, each in a file of its own.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/auth/store/locked_store.h"

namespace tarv {

enum class Subscription : std::uint8_t { codex, grok };

struct SubscriptionLogin {
  SecretString accessToken;
  SecretString refreshToken;
  std::int64_t expiresAtMs = 0;  // since 1970
  std::string accountId;         // 1 to 1024 printable characters without blanks
};

namespace subscriptionLogin {

// "chatgpt-auth.json" or "grok-auth.json", with its lock.
const auth::StoreNames& names(Subscription which);

bool isAccountId(std::string_view id);

// Nothing when nobody is signed in. Errors: InvalidChatGptAuthSession or InvalidGrokAuthSession,
// InsecureAuthFile, CredentialStorageUnavailable.
Result<std::optional<SubscriptionLogin>> load(Subscription which, const fs::Folder& home);
// Without the lock: the file is only ever replaced whole.
Result<std::optional<SubscriptionLogin>> peek(Subscription which);
// Refuses a bad account id with the store's own error, before anything is written.
Result<> save(Subscription which, const auth::LockedStore& store, const SubscriptionLogin& login);

}  // namespace subscriptionLogin

}  // namespace tarv
