// The sign-in of Kimi's coding plan: tokens that run out, and that only one process may renew at a time.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "src/accounts/request.h"
#include "src/text/outcome.h"

namespace tarv::kimi {

inline constexpr std::string_view client_id = "a3c90b2e-5f71-4e8d-b264-9d0e7c13f5a8";

// What every request to Kimi carries, the id of this device among it.
std::vector<std::pair<std::string, std::string>> identity_headers();

// To Kimi's authorization host: "/api/oauth/device_authorization", "/api/oauth/token".
Outcome<sign_ins::Answer> post_form(std::string_view path, std::string_view form);

// Keeps what the token endpoint answered to a sign-in.
Outcome<> save_tokens(const json::Value& answer);

// `tarv kimi-token`: writes a good access token for the engine; answers the exit status.
int print_token();

}  // namespace tarv::kimi
