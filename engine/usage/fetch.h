// One question about a signed-in account's allowance.
#pragma once

#include <optional>
#include <string>

#include "engine/base/cancel.h"
#include "engine/base/secret_string.h"

namespace tarv::usage {

enum class Target : std::uint8_t { gateway, accountApi, chatgpt, grok };

struct Request {
  Target target;
  std::string path;  // "/v1/credits"
  SecretString token;
  std::optional<std::string> teamId = {};     // of the gateway
  std::optional<std::string> accountId = {};  // of ChatGPT and Grok accounts
};

struct Response {
  int status = 0;  // any
  std::string body;
};

// Fifteen seconds at most. Errors: Cancelled, BadResponse, Unavailable.
Result<Response> fetchTarget(const Request& request, const CancelToken& cancel);

}  // namespace tarv::usage
