// Asks a sign-in server for tokens, and understands its refusals.
#pragma once

#include <expected>
#include <string>

#include "engine/auth/oauth/token.h"

namespace tarv::mcp_oauth {

struct TokenFailure {
  // The server will never give tokens for this: the login is dead. Else it may be worth another try.
  bool final = false;
  int status = 0;    // 0: no answer
  std::string code;  // "invalid_grant"; may be empty
  std::string text;  // for the user, a clause
};

std::expected<OAuthTokenResponse, TokenFailure> requestTokens(const std::string& endpoint,
                                                              const oauth::TokenForm& token,
                                                              std::string_view resource,
                                                              const ClientAuth& client,
                                                              const CallControl& control);

}  // namespace tarv::mcp_oauth
