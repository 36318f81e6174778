// Which pages may be fetched: public ones only, never this machine, its network or a cloud's metadata
// service.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "native/net.h"

namespace tarv::web {

struct PageAddress {
  std::string host;                          // lower case, without a dot at its end; IPv6 without brackets
  std::string target;                        // path and query
  std::string url;                           // all of it, always https
  std::optional<native::IpAddress> address;  // when the host is one
  std::uint16_t port = 443;
};

// Errors: EmptyUrl, UrlTooLong, UnsupportedScheme, MissingHost, CredentialedUrl, SingleLabelHost,
// NonPublicAddress ... refusalText() has words for them.
Result<PageAddress> readAddress(std::string_view url);
std::string refusalText(Error error);

bool isPublic(const native::IpAddress& address);

// Where a redirect leads. Only the host itself, with or without "www.", is followed; another one is the
// model's decision. Errors: those of readAddress, MalformedLocation, PortChanged.
struct Redirect {
  PageAddress to;
  bool sameHost = false;
};
Result<Redirect> readRedirect(const PageAddress& from, std::string_view location);

}  // namespace tarv::web
