// One request to an authorization server.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/call_control.h"
#include "engine/base/secret_string.h"

namespace tarv::oauth {

enum class Body : std::uint8_t { none, form, json };  // none is a GET

struct Request {
  std::string url;
  Body kind = Body::none;
  std::string_view body = {};
  SecretString authorization = {};  // the whole header; empty: none
  SecretString dpopProof = {};      // dpop.h; empty: none
  std::size_t answerLimit = 65536;
  CallControl control = {};  // without a deadline the request has 15 seconds
};

struct Response {
  int status = 0;
  SecretString body;
  std::string dpopNonce;  // what the server wants in the next proof; may be empty
  std::string date;       // its clock

  bool ok() const { return status >= 200 && status <= 299; }
};

// Any status is a success. Errors: Cancelled, OAuthResponseTooLarge, those of the network.
Result<Response> exchange(const Request& request);

// The address in the variable, for tests; nothing when it is unset. It must lead to this machine by plain
// http: else `invalid`.
Result<std::optional<std::string>> testUrl(std::string_view variable, Error invalid);
// The same, or the address itself.
Result<std::string> endpointUrl(std::string_view variable, Error invalid, std::string usual);

// Whether the address is plain http on this machine; `strict`: and names a server alone, no path on it.
bool isLoopbackUrl(std::string_view url, bool strict);

}  // namespace tarv::oauth
