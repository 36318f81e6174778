// Finds out who signs users in to a remote MCP server, and how (RFC 9728, RFC 8414, OpenID Connect
// Discovery).
#pragma once

#include <expected>
#include <string>
#include <vector>

#include "engine/base/call_control.h"

namespace tarv::mcp_oauth {

struct AuthServer {
  std::string issuer;
  std::string authorizationEndpoint;
  std::string tokenEndpoint;
  std::string registrationEndpoint;  // may be empty, as the next one
  std::string revocationEndpoint;
  std::vector<std::string> clientAuthMethods;
  std::vector<std::string> scopes;  // that it knows
  bool namesIssuer = false;         // in what the browser brings back
  bool takesClientDocuments = false;

  std::string resource;                     // what tokens are for; empty when the server doesn't say
  std::vector<std::string> resourceScopes;  // that it takes
};

// `resourceMetadata`: where the server's challenge says that it describes its sign-in; may be empty. Else why
// there is no way to sign in, as a clause.
std::expected<AuthServer, std::string> findAuthServer(const std::string& serverUrl,
                                                      std::string_view resourceMetadata,
                                                      const CallControl& control);

// Whether two issuers are one: many are written with a "/" at the end in one place and without it in another.
bool sameIssuer(std::string_view a, std::string_view b);

}  // namespace tarv::mcp_oauth
