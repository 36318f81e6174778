// Requests to the providers' sign-in services.
#pragma once

#include "engine/base/json/json.h"
#include "engine/net/http.h"

namespace tarv::sign_ins {

enum class Site : std::uint8_t { openrouter, kimi, github, github_login, mimo };
// Without a "/" at its end. Tests lead each to a server on this machine.
std::string address(Site site);

struct Answer {
  json::Value value;  // null for a body that is no JSON
  int status = 0;
  bool good = false;  // a status from 200 to 299
};
// Half a minute at most. Errors: those of the network.
Result<Answer> request_json(net::Request request);

}  // namespace tarv::sign_ins
