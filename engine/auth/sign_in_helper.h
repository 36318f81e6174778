// Runs the sign-in helper command of a custom connection and reads the token that it prints:
//   {"token": "...", "expires_at": 1790000000, "headers": {"X-Team": "..."}}
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/net/http.h"

namespace tarv::auth {

struct HelperToken {
  SecretString secret;
  std::optional<std::int64_t> expiresAt;  // seconds since 1970
  std::vector<net::Header> headers;
};

struct HelperFailure {
  std::string_view kind;  // for traces: "timed_out"
  std::string text;       // for the user, at most 300 bytes: "the helper exited with status 1: denied"
};

// `command` is the program and its arguments. It has 30 seconds and gets no input.
std::expected<HelperToken, HelperFailure> runSignInHelper(const std::vector<std::string>& command,
                                                          const std::string& folder,
                                                          const CancelToken& cancel);

// Errors: NotJson, NotAnObject, MissingToken, BadToken, BadExpiry, BadHeaders.
Result<HelperToken> readHelperToken(std::string_view output);

}  // namespace tarv::auth
