/*
 * Decides which URLs may be fetched and rewrites them to a single https form. readAddress splits
 * the text, has checkHost judge the host and builds the url from the parts. readRedirect resolves
 * a location against the page that sent it and puts the result through readAddress again, so a
 * redirect meets the same rules as a first address. Names are judged by their text alone here; the
 * addresses they lead to are put to isPublic by the code that looks them up.
 */
#include "engine/web/address.h"

#include "engine/base/text/text.h"
#include "engine/base/text/url.h"

namespace tarv::web {
namespace {

using native::IpAddress;

// The first `bits` bits of `start` name the network. `bits` must be from 1 to 32: isPublic4 shifts
// by 32 - bits, and shifting 32 bits by 32 is undefined.
struct Network {
  std::array<std::uint8_t, 4> start;
  int bits;
};
constexpr std::array<Network, 14> reserved4{{{{0, 0, 0, 0}, 8},
                                             {{10, 0, 0, 0}, 8},
                                             {{100, 64, 0, 0}, 10},
                                             {{127, 0, 0, 0}, 8},
                                             {{169, 254, 0, 0}, 16},
                                             {{172, 16, 0, 0}, 12},
                                             {{192, 0, 0, 0}, 24},
                                             {{192, 0, 2, 0}, 24},
                                             {{192, 88, 99, 0}, 24},
                                             {{192, 168, 0, 0}, 16},
                                             {{198, 18, 0, 0}, 15},
                                             {{198, 51, 100, 0}, 24},
                                             {{203, 0, 113, 0}, 24},
                                             {{224, 0, 0, 0}, 3}}};

std::uint32_t number4(const std::uint8_t* bytes) {
  return static_cast<std::uint32_t>(bytes[0]) << 24 | static_cast<std::uint32_t>(bytes[1]) << 16 |
         static_cast<std::uint32_t>(bytes[2]) << 8 | bytes[3];
}

bool isPublic4(const std::uint8_t* bytes) {
  return std::ranges::none_of(reserved4, [&](const Network& network) {
    return ((number4(bytes) ^ number4(network.start.data())) >> (32 - network.bits)) == 0;
  });
}

// Names that stand for this machine or its network, and those of the clouds' metadata services.
bool isRefusedName(std::string_view host) {
  // The dots matter: "printer.local" is refused, "mylocal" isn't matched. The comparison expects
  // the canonical host that checkHost passes.
  constexpr std::array<std::string_view, 4> endings{".localhost", ".local", ".localdomain", ".internal"};
  return text::isOneOf(host,
                       {"localhost", "localhost.localdomain", "metadata.google.internal", "metadata.goog"}) ||
         std::ranges::any_of(endings, [&](std::string_view ending) { return host.ends_with(ending); });
}

Error errorOf(url::UrlSplitFailure failure) {
  using Failure = url::UrlSplitFailure;
  switch (failure) {
    case Failure::empty:
      return Error::EmptyUrl;
    case Failure::unsupportedScheme:
      return Error::UnsupportedScheme;
    case Failure::missingHost:
      return Error::MissingHost;
    default:
      return Error::MalformedHost;
  }
}

// Fills host and address of the page. The order decides which error is told: "localhost" has no
// dot either, but is refused as not public before the check for single labels.
Result<> checkHost(PageAddress& page, std::string_view host) {
  page.host = url::canonicalHost(host);
  // Whatever a client would take for an address is judged as one: "127.1", "0x7f000001", "2130706433".
  page.address = url::hostAddress(host);
  if (page.address) {
    if (!isPublic(*page.address)) return fail(Error::NonPublicAddress);
    // The url then carries the plain form of the address that was judged, not a spelling that a
    // client might read differently.
    page.host = page.address->text();
    return {};
  }
  // Without a dot rfind gives npos, and npos + 1 is 0, so the whole host is taken. A last label of
  // digits, or one with "0x", is meant as an IPv4 address, and hostAddress made none of it.
  const std::string_view last = std::string_view(page.host).substr(page.host.rfind('.') + 1);
  if (last.starts_with("0x") || std::ranges::all_of(last, text::isDigit)) return fail(Error::InvalidIpv4);
  if (isRefusedName(page.host)) return fail(Error::NonPublicAddress);
  if (!page.host.contains('.')) return fail(Error::SingleLabelHost);
  return url::isHostName(page.host) ? Result<>() : fail(Error::MalformedHost);
}

// What servers don't all take as it is.
std::string encoded(std::string_view target) {
  std::string out;
  for (const char c : target) {
    // ASCII stays as it is, "%" included, so that escapes already in the URL aren't encoded twice.
    // "ä", two bytes in UTF-8, becomes two escapes.
    if ((c & 0x80) != 0) {
      url::percentEncode(out, std::string_view(&c, 1));
    } else {
      out += c;
    }
  }
  return out;
}

// "a/./b/../c" as "a/c"; what ends in a dot segment is a folder.
std::string withoutDots(std::string_view path) {
  std::vector<std::string_view> kept;
  bool folder = false;
  // `path` must start with "/", which is dropped here. "/a/b/.." keeps a, adds b, takes b away
  // again and gives "/a/". A ".." with nothing left to take away is ignored: "/../x" gives "/x".
  // Empty parts are kept, so the slash at the end of "/a/" survives.
  for (std::string_view rest = path.substr(1);;) {
    const std::size_t slash = rest.find('/');
    const std::string_view part = rest.substr(0, slash);
    folder = part == "." || part == "..";
    if (part == ".." && !kept.empty()) kept.pop_back();
    if (!folder) kept.push_back(part);
    if (slash == rest.npos) break;
    rest.remove_prefix(slash + 1);
  }
  std::string out;
  for (const std::string_view part : kept) out.append("/").append(part);
  if (folder || out.empty()) out += '/';
  return out;
}

}  // namespace

bool isPublic(const IpAddress& address) {
  const auto& b = address.bytes;
  if (!address.ipv6) return isPublic4(b.data());
  const bool translated = number4(b.data()) == 0x0064ff9b && number4(&b[4]) == 0 && number4(&b[8]) == 0;
  if (translated) return isPublic4(&b[12]);
  if ((b[0] & 0xe0) != 0x20) return false;  // also those that carry an IPv4 address
  // Exceptions within 2000::/3, each compared by its leading bits: 2001::/23, 2001:db8::/32,
  // 2002::/16 and 3ff0::/12.
  const std::uint32_t start = number4(b.data());
  return (start >> 9) != (0x20010000U >> 9) && start != 0x20010db8 && (start >> 16) != 0x2002 &&
         (start >> 20) != 0x3ff;
}

Result<PageAddress> readAddress(std::string_view text) {
  // refusalText names this number too; change both together. It limits the text as given: encoded
  // makes three characters of each byte beyond ASCII, so page.url can be longer.
  constexpr std::size_t longest = 2000;
  text = text::trim(text);
  if (text.empty()) return fail(Error::EmptyUrl);
  if (text.size() > longest) return fail(Error::UrlTooLong);
  const auto parts = url::splitUrl(text);
  if (!parts) return fail(errorOf(parts.error()));
  if (parts->hasUserinfo) return fail(Error::CredentialedUrl);
  if (parts->port && parts->port->empty()) return fail(Error::InvalidPort);
  // The cast matters where char is signed: bytes from 0x80 up would be negative there and count as
  // blank.
  const auto isBlank = [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 0x7f; };
  if (std::ranges::any_of(text, isBlank)) return fail(Error::RequestTargetWhitespace);

  PageAddress page;
  TRY(checkHost(page, parts->host));
  const std::uint16_t written = parts->portNumber();
  if (parts->port && written != (parts->encrypted() ? 443 : 80)) page.port = written;
  page.target = encoded(parts->path.empty() ? "/" : parts->path);
  if (parts->query) page.target += "?" + encoded(*parts->query);
  const std::string host = page.host.contains(':') ? "[" + page.host + "]" : page.host;
  // The url must end with the target: readRedirect cuts off that many characters to get at scheme,
  // host and port.
  page.url = "https://" + host + (page.port == 443 ? "" : ":" + std::to_string(page.port)) + page.target;
  return page;
}

std::string refusalText(Error error) {
  switch (error) {
    case Error::EmptyUrl:
      return "web_fetch field \"url\" must not be empty";
    case Error::UrlTooLong:
      return "web_fetch field \"url\" must be at most 2000 bytes";
    case Error::UnsupportedScheme:
      return "web_fetch url must start with http:// or https://";
    case Error::MissingHost:
      return "web_fetch url must include a host";
    case Error::CredentialedUrl:
      return "web_fetch refuses credential-bearing URLs";
    case Error::SingleLabelHost:
    case Error::NonPublicAddress:
      return "web_fetch only fetches known public HTTP(S) URLs";
    default:
      return "web_fetch url is malformed";
  }
}

Result<Redirect> readRedirect(const PageAddress& from, std::string_view location) {
  location = location.substr(0, location.find('#'));
  const std::string_view path = std::string_view(from.target).substr(0, from.target.find('?'));
  const std::string start = from.url.substr(0, from.url.size() - from.target.size());
  // A colon marks a scheme only before the first "/" or "?". In "/x?t=1:2" it belongs to the
  // query, and the location is relative.
  const std::size_t colon = location.find(':');
  std::string target;
  if (location.empty()) {
    target = from.url;
  } else if (location.starts_with("//")) {
    target = "https:" + std::string(location);
  } else if (colon != location.npos && colon < location.find_first_of("/?")) {
    target = location;
  } else if (location.starts_with('?')) {
    target = start + std::string(path) + std::string(location);
  } else {
    // Without a "?" the query is empty. From "/a/b?x=1", the location "../c?d=../e" gives the
    // folder "/a/", then "/a/../c", then "/c?d=../e": dots are resolved in the path only.
    const std::size_t query = std::min(location.size(), location.find('?'));
    const std::string folder(location.starts_with('/') ? "" : path.substr(0, path.rfind('/') + 1));
    target = start + withoutDots(folder + std::string(location.substr(0, query))) +
             std::string(location.substr(query));
  }
  auto to = readAddress(target);
  if (!to) return fail(to.error());
  // Holds for other hosts as well, since it comes before the hosts are compared.
  if (to->port != from.port) return fail(Error::PortChanged);
  const auto bare = [](std::string_view host) { return host.starts_with("www.") ? host.substr(4) : host; };
  // Compared before `to` is moved from below.
  const bool same = bare(to->host) == bare(from.host);
  return Redirect{.to = std::move(*to), .sameHost = same};
}

}  // namespace tarv::web
