#include "engine/net/url.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::net {
namespace {

// Exactly the hosts that a setting may name.
bool isLoopbackHost(std::string_view host) {
  return host == "127.0.0.1" || host == "[::1]" || text::equalsIgnoreCase(host, "localhost");
}

bool isMetadataHost(std::string_view host) {
  while (host.ends_with('.')) host.remove_suffix(1);
  for (const auto* name : {"metadata", "metadata.google.internal", "metadata.azure.internal"}) {
    if (text::equalsIgnoreCase(host, name)) return true;
  }
  return false;
}

bool isInternal(const native::IpAddress& address) {
  const auto& bytes = address.bytes;
  constexpr std::array<std::uint8_t, 12> mapped{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
  const bool isMapped = address.ipv6 && std::ranges::equal(mapped, std::span(bytes).first(12));
  if (address.ipv6 && !isMapped) {
    return address == native::IpAddress{.bytes = {}, .ipv6 = true} || (bytes[0] & 0xfe) == 0xfc ||
           (bytes[0] == 0xfe && (bytes[1] & 0xc0) == 0x80);
  }
  const std::uint8_t a = bytes[isMapped ? 12 : 0], b = bytes[isMapped ? 13 : 1];
  return a == 0 || a == 10 || a == 127 || (a == 100 && b >= 64 && b <= 127) || (a == 169 && b == 254) ||
         (a == 172 && b >= 16 && b <= 31) || (a == 192 && b == 168) || (a == 198 && (b == 18 || b == 19)) ||
         a >= 224;
}

bool isInternal(std::string_view host) {
  if (isMetadataHost(host)) return true;
  if (const auto address = url::hostAddress(host)) return isInternal(*address);
  // No name ends in a number. Who knows what a client makes of this one.
  while (host.ends_with('.')) host.remove_suffix(1);
  return host.empty() || text::isDigit(host[host.rfind('.') + 1]);
}

}  // namespace

std::optional<url::UrlParts> parseUrlParts(std::string_view url) {
  const auto parts = url::splitUrl(url);
  if (!parts || parts->hasUserinfo || parts->port == "" || url.contains(' ') || text::trim(url) != url)
    return std::nullopt;
  return *parts;
}

EndpointCheck checkUrlTarget(std::string_view endpoint, std::string_view server) {
  const auto parts = parseUrlParts(endpoint);
  if (!parts) return EndpointCheck::insecureEndpoint;
  if (!hostIsLoopback(parts->host)) {
    if (!parts->encrypted()) return EndpointCheck::insecureEndpoint;
    return isInternal(parts->host) ? EndpointCheck::internalEndpoint : EndpointCheck::allowed;
  }
  const auto from = parseUrlParts(server);
  return from && hostIsLoopback(from->host) ? EndpointCheck::allowed : EndpointCheck::internalEndpoint;
}

bool hostIsLoopback(std::string_view host) {
  const std::string name = url::canonicalHost(host);
  if (name == "localhost" || name == "[::1]" || name.ends_with(".localhost")) return true;
  const auto address = url::hostAddress(name);
  return address && !address->ipv6 && address->bytes[0] == 127;
}

EndpointUrl parseEndpointUrl(std::string_view url) {
  if (text::isBlank(url)) return EndpointUrl::none;
  const auto parts = url::splitUrl(url);
  if (url.find_first_of(text::blanks) != url.npos) return EndpointUrl::invalidUrl;
  if (!parts && parts.error() == url::UrlSplitFailure::unsupportedScheme && url.contains("://"))
    return EndpointUrl::notHttp;
  if (!parts || parts->port == "") return EndpointUrl::invalidUrl;
  if (parts->encrypted()) return EndpointUrl::notHttp;
  if (parts->hasUserinfo) return EndpointUrl::hasCredentials;
  if (!parts->port) return EndpointUrl::noPort;
  return isLoopbackHost(parts->host) ? EndpointUrl::accepted : EndpointUrl::hostNotLoopback;
}

std::string_view endpointUrlName(EndpointUrl check) {
  switch (check) {
    case EndpointUrl::invalidUrl:
      return "invalid_url";
    case EndpointUrl::notHttp:
      return "not_http";
    case EndpointUrl::hasCredentials:
      return "has_credentials";
    case EndpointUrl::noPort:
      return "no_port";
    case EndpointUrl::hostNotLoopback:
      return "host_not_loopback";
    default:
      return {};
  }
}

}  // namespace tarv::net
