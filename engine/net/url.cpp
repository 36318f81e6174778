#include "engine/net/url.h"

#include "engine/base/number.h"
#include "engine/base/text.h"

namespace tarv::net {
namespace {

bool isDigits(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
}

// Between "://" and the path; nothing without "://".
std::optional<std::string_view> authorityOf(std::string_view url) {
  const auto start = url.find("://");
  if (start == std::string_view::npos) return std::nullopt;
  url.remove_prefix(start + 3);
  return url.substr(0, url.find_first_of("/?#"));
}

std::string_view withoutLogin(std::string_view authority) {
  return authority.substr(authority.rfind('@') + 1);  // npos + 1 is 0
}

struct HostPort {
  std::string_view host;  // with its brackets
  std::optional<std::string_view> port;
};

HostPort splitPort(std::string_view authority) {
  const auto bracket = authority.starts_with('[') ? authority.find(']') : 0;
  const auto colon = bracket == std::string_view::npos ? bracket : authority.find(':', bracket);
  if (colon == std::string_view::npos) return {authority, std::nullopt};
  return {authority.substr(0, colon), authority.substr(colon + 1)};
}

bool isMetadataHost(std::string_view host) {
  while (host.ends_with('.')) host.remove_suffix(1);
  for (const auto* name : {"metadata", "metadata.google.internal", "metadata.azure.internal"}) {
    if (text::equalsIgnoreCase(host, name)) return true;
  }
  return false;
}

bool isInternalIpv4(const std::array<std::uint8_t, 4>& address) {
  const auto [a, b, c, d] = address;
  return a == 0 || a == 10 || a == 127 || (a == 100 && b >= 64 && b <= 127) || (a == 169 && b == 254) ||
         (a == 172 && b >= 16 && b <= 31) || (a == 192 && b == 168) || (a == 198 && (b == 18 || b == 19)) ||
         a >= 224;
}

bool isInternal(std::string_view host) {
  if (isMetadataHost(host)) return true;
  const auto ipv4 = text::startsWithIgnoreCase(host, "::ffff:") ? parseIpv4(host.substr(7)) : parseIpv4(host);
  if (ipv4) return isInternalIpv4(*ipv4);
  if (host.find(':') == std::string_view::npos) return false;
  return host == "::" || text::startsWithIgnoreCase(host, "fc") || text::startsWithIgnoreCase(host, "fd") ||
         (text::startsWithIgnoreCase(host, "fe") && host.size() > 2 &&
          std::string_view("89abAB").find(host[2]) != std::string_view::npos);
}

}  // namespace

std::optional<UrlParts> parseUrlParts(std::string_view url) {
  for (const char c : url) {
    if (static_cast<unsigned char>(c) <= 0x20 || c == 0x7F) return std::nullopt;
  }
  const auto authority = authorityOf(url);
  if (!authority || authority->empty() || authority->find('@') != std::string_view::npos) return std::nullopt;
  UrlParts parts;
  parts.scheme = url.substr(0, url.find("://"));
  const bool encrypted = text::equalsIgnoreCase(parts.scheme, "https");
  if (!encrypted && !text::equalsIgnoreCase(parts.scheme, "http")) return std::nullopt;

  std::string_view host, port;
  bool hasPort;
  if (authority->starts_with('[')) {
    const auto end = authority->find(']');
    if (end == std::string_view::npos) return std::nullopt;
    host = authority->substr(1, end - 1);
    port = authority->substr(end + 1);
    hasPort = !port.empty();
    if (hasPort && port[0] != ':') return std::nullopt;
    if (hasPort) port.remove_prefix(1);
  } else {
    const auto colon = authority->rfind(':');
    hasPort = colon != std::string_view::npos;
    host = authority->substr(0, colon);
    if (hasPort) port = authority->substr(colon + 1);
  }
  const auto number = hasPort ? text::parseNumber<std::uint16_t>(port) : std::uint16_t(encrypted ? 443 : 80);
  if (host.empty() || !number) return std::nullopt;
  parts.host = host;
  parts.port = *number;
  parts.origin = url.substr(0, parts.scheme.size() + 3 + authority->size());
  parts.target = url.substr(parts.origin.size());
  parts.target = parts.target.substr(0, parts.target.find('#'));
  parts.path = parts.target.substr(0, parts.target.find('?'));
  return parts;
}

EndpointCheck checkUrlTarget(std::string_view endpoint, std::string_view server) {
  const auto parts = parseUrlParts(endpoint);
  if (!parts) return EndpointCheck::insecureEndpoint;
  const bool loopback = hostIsLoopback(parts->host);
  if (!loopback) {
    if (!text::equalsIgnoreCase(parts->scheme, "https")) return EndpointCheck::insecureEndpoint;
    return isInternal(parts->host) ? EndpointCheck::internalEndpoint : EndpointCheck::allowed;
  }
  const auto from = parseUrlParts(server);
  return from && hostIsLoopback(from->host) ? EndpointCheck::allowed : EndpointCheck::internalEndpoint;
}

bool hostIsLoopback(std::string_view host) {
  if (text::equalsIgnoreCase(host, "localhost") || host == "::1") return true;
  constexpr std::string_view below = ".localhost";
  if (host.size() >= below.size() && text::equalsIgnoreCase(host.substr(host.size() - below.size()), below))
    return true;
  const auto address = parseIpv4(host);
  return address && (*address)[0] == 127;
}

std::optional<std::array<std::uint8_t, 4>> parseIpv4(std::string_view host) {
  std::array<std::uint8_t, 4> octets;
  for (std::size_t i = 0; i < octets.size(); ++i) {
    const auto dot = host.find('.');
    const auto label = host.substr(0, dot);
    const auto value = label.size() <= 3 ? text::parseNumber<std::uint16_t>(label) : std::nullopt;
    if (!value || *value > 255 || (dot == std::string_view::npos) != (i == 3)) return std::nullopt;
    octets[i] = static_cast<std::uint8_t>(*value);
    if (i < 3) host.remove_prefix(dot + 1);
  }
  return octets;
}

EndpointUrl parseEndpointUrl(std::string_view url) {
  if (text::trim(url).empty()) return EndpointUrl::none;
  for (const char c : url) {
    if (static_cast<unsigned char>(c) <= 0x20 || c == 0x7F) return EndpointUrl::invalidUrl;
  }
  const auto authority = authorityOf(url);
  if (!authority || hasBadBrackets(url) || hasBadPort(url)) return EndpointUrl::invalidUrl;
  if (!text::equalsIgnoreCase(url.substr(0, url.find("://")), "http")) return EndpointUrl::notHttp;
  if (authority->find('@') != std::string_view::npos) return EndpointUrl::hasCredentials;
  const auto [host, port] = splitPort(*authority);
  if (!port) return EndpointUrl::noPort;
  if (!text::parseNumber<std::uint16_t>(*port) || host.empty()) return EndpointUrl::invalidUrl;
  return isLoopbackHost(percentDecode(host)) ? EndpointUrl::accepted : EndpointUrl::hostNotLoopback;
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

bool isLoopbackHost(std::string_view host) {
  return host == "127.0.0.1" || host == "[::1]" || text::equalsIgnoreCase(host, "localhost");
}

bool hasBadPort(std::string_view url) {
  const auto host = withoutLogin(authorityOf(url).value_or(""));
  const auto colon = host.rfind(':');
  return !host.starts_with('[') && colon != std::string_view::npos && !isDigits(host.substr(colon + 1));
}

bool hasBadBrackets(std::string_view url) {
  const auto host = withoutLogin(authorityOf(url).value_or(""));
  if (!host.starts_with('[')) return false;
  const auto end = host.find(']');
  if (end == std::string_view::npos || end == 1) return true;
  const auto rest = host.substr(end + 1);
  return !rest.empty() && (rest[0] != ':' || !text::parseNumber<std::uint16_t>(rest.substr(1)));
}

std::string percentDecode(std::string_view escaped) {
  std::string out;
  for (std::size_t i = 0; i < escaped.size(); ++i) {
    const int high = escaped[i] == '%' && i + 2 < escaped.size() ? text::hexValue(escaped[i + 1]) : -1;
    const int low = high >= 0 ? text::hexValue(escaped[i + 2]) : -1;
    if (low >= 0) i += 2;
    out += low >= 0 ? static_cast<char>(high * 16 + low) : escaped[i];
  }
  return out;
}

}  // namespace tarv::net
