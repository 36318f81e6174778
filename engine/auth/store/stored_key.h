// API keys kept in private files of the home folder.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/secret_string.h"

namespace tarv::auth {

enum class Presence : std::uint8_t {
  present,
  absent,
  unknown,  // it could not be looked at, or is of no use
};

// Looks at a credential file without reading it: present is a file of ours alone, of 1 to `mostBytes` bytes.
Presence probeCredentialFile(std::string_view name, std::size_t mostBytes);

// What every store answers that is asked to use a keychain: Linux has none that is always there.
// KeychainDisabled when TARV_DISABLE_KEYCHAIN says "1" or "true", else UnsupportedPlatform.
Error keychainError();

}  // namespace tarv::auth

namespace tarv::storedKey {

enum class Key : std::uint8_t {
  gateway,  // the file api-key
  gemini,   // the file gemini-api-key
};

inline constexpr std::size_t mostBytes = 8192;

// Nothing when no key is kept. Errors: StoredKeyInsecure (others may touch the file), StoredKeyUnreadable.
Result<std::optional<SecretString>> read(Key key);
auth::Presence probe(Key key);
// Error: StoredKeyWriteFailed; the key kept before then stands.
Result<> write(Key key, const SecretString& secret);
// Whether there was one. Error: StoredKeyWriteFailed.
Result<bool> remove(Key key);

}  // namespace tarv::storedKey
