// A secret that goes on the wire, and whose it is.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "engine/base/provider_ref.h"
#include "engine/base/secret_string.h"

namespace tarv {

struct Credential {
  CredentialKind kind = CredentialKind::configured;
  SecretString secret;  // may be empty for kinds that carry none
  // The provider's id of the account: a Google subject, a ChatGPT account id, a Grok user id.
  std::optional<std::string> accountId;
  // The gateway team chosen at sign-in.
  std::optional<std::string> teamId;
  std::optional<std::string> teamSlug;
  // From when the secret is to be renewed before use, in milliseconds since 1970; absent: it does not expire.
  std::optional<std::int64_t> refreshAtMs;
};

}  // namespace tarv
