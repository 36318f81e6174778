// The one reader of web addresses. Who judges an address and who connects to it must see the same host:
// whatever could be read in two ways is refused here.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "native/net.h"

namespace tarv::url {

enum class UrlSplitFailure : std::uint8_t {
  empty,
  controlByte,
  unsupportedScheme,
  spaceInAuthority,
  backslashInAuthority,
  missingHost,
  unclosedBracket,
  scopeId,
  badAddressByte,
  textAfterBracket,
  percentInHost,
  badHostByte,
  unicodeHost,
  invalidPort,
};

// All texts are slices of the one that was split.
struct HostPort {
  std::string_view host;                 // an IPv6 address keeps its brackets
  std::optional<std::string_view> port;  // empty after a lone ":"
};

struct UrlParts : HostPort {
  std::string_view scheme;  // as written
  std::string_view hostAndPort;
  std::string_view path;
  std::optional<std::string_view> query;
  std::optional<std::string_view> fragment;
  bool hasUserinfo = false;

  bool encrypted() const { return scheme.size() == 5; }
  std::uint16_t portNumber() const;  // 80 or 443 when none is written
};

// Splits an absolute http or https address; blanks around it are dropped.
std::expected<UrlParts, UrlSplitFailure> splitUrl(std::string_view text);
// "host:port" as it stands in an address after the user information.
std::expected<HostPort, UrlSplitFailure> splitHostPort(std::string_view text);

// Labels of letters, digits and inner "-", each of 1 to 63 bytes, 253 in all; no dot at the end.
bool isHostName(std::string_view host);
// The IP address that a host is. "127.1", "0x7f000001" and "2130706433" are 127.0.0.1 to every client.
std::optional<native::IpAddress> hostAddress(std::string_view host);
// In the one spelling in which hosts are compared: lower case, no dot at the end, addresses as usual.
std::string canonicalHost(std::string_view host);

// "%41" becomes "A"; a "%" without two hexadecimal digits stays.
std::string percentDecode(std::string_view escaped);
// Appends letters, digits and -._~ as they are, everything else as "%41".
void percentEncode(std::string& out, std::string_view text);

}  // namespace tarv::url
