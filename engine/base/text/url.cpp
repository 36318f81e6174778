/*
 * Takes web addresses apart and brings hosts into a comparable form. `splitUrl` cuts off the
 * scheme, then the authority, then fragment and query, and leaves the host and port to
 * `splitHostPort`, whose failure it passes on. The parts are views, so the text that was split
 * must outlive them. `canonicalHost` builds on `hostAddress`, and the two percent functions stand
 * apart: splitting decodes nothing.
 */
#include "engine/base/text/url.h"

#include <algorithm>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv::url {

std::uint16_t UrlParts::portNumber() const {
  return text::parseNumber<std::uint16_t>(port.value_or("")).value_or(encrypted() ? 443 : 80);
}

std::expected<HostPort, UrlSplitFailure> splitHostPort(std::string_view text) {
  using enum UrlSplitFailure;
  std::size_t hostEnd = text.find(':');
  if (text.starts_with('[')) {
    const std::size_t close = text.find(']');
    if (close == text.npos) return std::unexpected(unclosedBracket);
    for (const char c : text.substr(1, close - 1)) {
      if (c == '%') return std::unexpected(scopeId);
      if (text::hexValue(c) < 0 && c != '.' && c != ':') return std::unexpected(badAddressByte);
    }
    if (close == 1) return std::unexpected(missingHost);
    // The brackets stay in the host, so `[::1]:80` is cut at 5 and not at the first colon inside.
    hostEnd = close + 1;
    if (hostEnd < text.size() && text[hostEnd] != ':') return std::unexpected(textAfterBracket);
  } else {
    for (const char c : text.substr(0, hostEnd)) {
      if (c == '%') return std::unexpected(percentInHost);
      if (c < 0) return std::unexpected(unicodeHost);
      if (!text::isLetterOrDigit(c) && c != '-' && c != '.') return std::unexpected(badHostByte);
    }
  }
  HostPort parts{text.substr(0, hostEnd), {}};
  if (parts.host.empty()) return std::unexpected(missingHost);
  if (hostEnd >= text.size()) return parts;
  parts.port = text.substr(hostEnd + 1);
  // An empty port passes; `a:1:2` leaves `1:2`, which is no number.
  if (!parts.port->empty() && !text::parseNumber<std::uint16_t>(*parts.port))
    return std::unexpected(invalidPort);
  return parts;
}

std::expected<UrlParts, UrlSplitFailure> splitUrl(std::string_view text) {
  using enum UrlSplitFailure;
  text = text::trim(text);
  if (text.empty()) return std::unexpected(empty);
  if (!text::isOneLine(text)) return std::unexpected(controlByte);
  UrlParts parts;
  if (text::startsWithIgnoreCase(text, "https://")) {
    parts.scheme = text.substr(0, 5);
  } else if (text::startsWithIgnoreCase(text, "http://")) {
    parts.scheme = text.substr(0, 4);
  } else {
    return std::unexpected(unsupportedScheme);
  }
  text.remove_prefix(parts.scheme.size() + 3);
  const std::string_view authority = text.substr(0, text.find_first_of("/?#"));
  text.remove_prefix(authority.size());
  if (const auto odd = authority.find_first_of(" \\"); odd != text.npos)
    return std::unexpected(authority[odd] == ' ' ? spaceInAuthority : backslashInAuthority);
  // The last `@` counts: `u@v@a` has host `a`.
  const auto at = authority.rfind('@');
  parts.hasUserinfo = at != text.npos;
  parts.hostAndPort = authority.substr(at + 1);  // npos + 1 is 0
  const auto hostPort = splitHostPort(parts.hostAndPort);
  if (!hostPort) return std::unexpected(hostPort.error());
  static_cast<HostPort&>(parts) = *hostPort;

  // The fragment goes first, since a `?` after the `#` belongs to it: `/a/b#f?g` has no query.
  if (const auto hash = text.find('#'); hash != text.npos) {
    parts.fragment = text.substr(hash + 1);
    text = text.substr(0, hash);
  }
  if (const auto question = text.find('?'); question != text.npos) {
    parts.query = text.substr(question + 1);
    text = text.substr(0, question);
  }
  parts.path = text;
  return parts;
}

bool isHostName(std::string_view host) {
  if (host.empty() || host.size() > 253 || host.ends_with('.')) return false;
  while (!host.empty()) {
    const auto label = text::next(host, '.');
    const auto allowed = [](char c) { return text::isLetterOrDigit(c) || c == '-'; };
    if (label.empty() || label.size() > 63 || label.starts_with('-') || label.ends_with('-') ||
        !std::ranges::all_of(label, allowed)) {
      return false;
    }
  }
  return true;
}

std::optional<native::IpAddress> hostAddress(std::string_view host) {
  if (host.starts_with('[') && host.ends_with(']'))
    return native::readIpv6(std::string(host.substr(1, host.size() - 2)));
  if (host.ends_with('.')) host.remove_suffix(1);
  // Only a host that begins with a digit is tried as IPv4.
  return host.empty() || !text::isDigit(host[0]) ? std::nullopt : native::readIpv4(std::string(host));
}

std::string canonicalHost(std::string_view host) {
  // What does not read as an address falls through and is lowered like a name, as with
  // `[1::2::3]`.
  if (const auto address = hostAddress(host))
    return address->ipv6 ? "[" + address->text() + "]" : address->text();
  if (host.ends_with('.')) host.remove_suffix(1);
  return text::lowered(host);
}

std::string percentDecode(std::string_view escaped) {
  std::string out;
  for (std::size_t i = 0; i < escaped.size(); ++i) {
    // Needs two more bytes after the `%`; -1 marks a missing digit. Decoded text is not read
    // again, so `%2541` becomes `%41`.
    const int high = escaped[i] == '%' && i + 2 < escaped.size() ? text::hexValue(escaped[i + 1]) : -1;
    const int low = high >= 0 ? text::hexValue(escaped[i + 2]) : -1;
    if (low >= 0) i += 2;
    out += low >= 0 ? static_cast<char>(high * 16 + low) : escaped[i];
  }
  return out;
}

void percentEncode(std::string& out, std::string_view text) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  for (const char c : text) {
    if (text::isLetterOrDigit(c) || c == '-' || c == '.' || c == '_' || c == '~') {
      out += c;
    } else {
      // Made unsigned so that the shift gives an index from 0 to 15: byte 0xe9 becomes `%E9`.
      const auto byte = static_cast<unsigned char>(c);
      out.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
  }
}

}  // namespace tarv::url
