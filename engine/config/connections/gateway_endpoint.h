// Where requests for the maker's AI gateway go: its own address, or for tests and local gateways one on this
// machine.
#pragma once

#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::connections {

// What the `gateway_endpoint` setting names; read once in a process.
struct GatewayEndpoint {
  std::string baseUrl;          // without a "/" at its end; empty: the setting names none
  Error invalid = Error::None;  // why the setting cannot be used
};
const GatewayEndpoint& gatewayEndpoint();

// Whoever runs tarv adds the credentials on their way; nothing of this machine is used or changed.
bool hostManaged();

// The base URL of requests, TARV_GATEWAY_BASE_URL first.
std::string gatewayBaseUrl();

// Credentials for the maker's gateway are never sent to another. Errors: GatewayEndpointUnsupported, and what
// is wrong with the setting.
Result<> checkGatewayCredentialsAllowed();

// The sentence for an error of the setting; empty for other errors.
std::string gatewayEndpointErrorText(Error error);

}  // namespace tarv::connections
