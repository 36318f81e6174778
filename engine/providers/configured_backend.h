// Custom connections: providers that the user described in the settings, over one of three wire forms.
#pragma once

#include <memory>

#include "engine/config/provider_config.h"
#include "engine/net/http.h"
#include "engine/providers/backend.h"

namespace tarv {

// Where connections get the token that a sign-in helper command prints.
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

namespace providers {

// `tokens` may be null where no connection has a helper command.
std::unique_ptr<ProviderBackend> configuredBackend(ConfiguredProvider provider, CommandTokens* tokens);

}  // namespace providers
}  // namespace tarv
