// Tokens that the sign-in helper commands of custom connections print. Providers ask for them, credentials
// keep them; neither knows the other.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/provider_ref.h"
#include "engine/config/connections/provider_config.h"
#include "engine/net/http.h"

namespace tarv {

class CommandTokens {
 public:
  struct Token {
    SecretString secret;
    std::vector<net::Header> headers;  // the helper may ask for further ones
    std::uint32_t generation = 0;
  };

  virtual ~CommandTokens() = default;
  // A token that is still good, or the helper's next one. Errors: HelperFailed, TooManyConnections,
  // Cancelled, Timeout.
  virtual Result<Token> obtain(const ConfiguredProvider& provider, const CallControl& control) = 0;
  // The server refused it: the next request runs the helper again, unless a newer token is there already.
  virtual void refuse(const ConnectionDigest& connection, std::uint32_t generation) = 0;
};

}  // namespace tarv
