// Whose a token is: the claims inside it, read without checking its signature, and the provider's own answer.
#pragma once

#include <optional>
#include <string>

#include "engine/base/call_control.h"
#include "engine/base/json/json.h"
#include "engine/base/secret_string.h"

namespace tarv {

namespace jwt {

// An object. Error: InvalidJwt.
Result<json::Value> readClaims(const SecretString& token);
// When the token expires, in milliseconds since 1970; nothing when it does not say.
std::optional<std::int64_t> expiry(const SecretString& token);

}  // namespace jwt

namespace accounts {

// Error: InvalidChatGptAccessToken.
Result<std::string> ofChatGpt(const SecretString& token);
// Nothing unless the token is a team's. Error: InvalidGrokAccessToken, when it does not say which.
Result<std::optional<std::string>> grokTeam(const SecretString& token);
// The team, else the user, whom xAI is asked for. Errors: GrokUserInfoRequestFailed,
// InvalidGrokUserInfoResponse, InvalidE2EGrokEndpoint, those of grokTeam and of the network.
Result<std::string> ofGrok(const SecretString& token, const CallControl& control);

}  // namespace accounts

}  // namespace tarv
