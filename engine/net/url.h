// The rules on which hosts a URL may name. Nothing here resolves a name.
#pragma once

#include "engine/base/text/url.h"

namespace tarv::net {

// splitUrl for addresses that requests go to: no blanks, no user information, no ":" without a port.
std::optional<url::UrlParts> parseUrlParts(std::string_view url);

// May a server at `server` send us to `endpoint`? Refuses plain http, cloud metadata and private addresses.
enum class EndpointCheck : std::uint8_t { allowed, insecureEndpoint, internalEndpoint };
EndpointCheck checkUrlTarget(std::string_view endpoint, std::string_view server);

// localhost, *.localhost, ::1 and 127.0.0.0/8: whom OAuth and MCP may talk to without TLS.
bool hostIsLoopback(std::string_view host);

// Whether a setting or variable may point the engine at a server on this machine: plain http, a port, and
// exactly 127.0.0.1, localhost or [::1].
enum class EndpointUrl : std::uint8_t {
  none,  // nothing but blanks
  accepted,
  invalidUrl,
  notHttp,
  hasCredentials,
  noPort,
  hostNotLoopback,
};
EndpointUrl parseEndpointUrl(std::string_view text);
// "invalid_url" ... as traces name a refusal; else empty.
std::string_view endpointUrlName(EndpointUrl check);

}  // namespace tarv::net
