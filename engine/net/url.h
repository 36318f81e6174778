// URLs as text: splitting them, and the rules on which hosts a URL may name. Nothing here resolves a name.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::net {

// Slices of the text that was split.
struct UrlParts {
  std::string_view scheme;  // as written
  std::string_view host;    // without the brackets of an IPv6 address
  std::string_view origin;  // scheme, "://" and authority
  std::string_view path;
  std::string_view target;  // path and query
  std::uint16_t port = 0;   // 80 or 443 when none is written
};

// Strict: http or https only, no user information, no blanks or control characters.
std::optional<UrlParts> parseUrlParts(std::string_view url);

// May a server at `server` send us to `endpoint`? Refuses plain http, cloud metadata and private addresses.
enum class EndpointCheck : std::uint8_t { allowed, insecureEndpoint, internalEndpoint };
EndpointCheck checkUrlTarget(std::string_view endpoint, std::string_view server);

// localhost, *.localhost, ::1 and 127.0.0.0/8: whom OAuth and MCP may talk to without TLS.
bool hostIsLoopback(std::string_view host);
std::optional<std::array<std::uint8_t, 4>> parseIpv4(std::string_view host);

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
std::string_view endpointUrlName(
    EndpointUrl check);                      // "invalid_url" ... as traces name a refusal; else empty
bool isLoopbackHost(std::string_view host);  // exactly the three hosts above

// The text's authority names a port that is empty or not a number; false for bracketed hosts.
bool hasBadPort(std::string_view url);
// The text's authority begins with "[" and is no bracketed host with at most a valid port.
bool hasBadBrackets(std::string_view url);

// "%41" becomes "A"; a "%" without two hexadecimal digits stays.
std::string percentDecode(std::string_view escaped);

}  // namespace tarv::net
