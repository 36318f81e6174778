/*
 * Checks the address of a custom connection on top of the shared URL splitter. checkBaseUrl
 * refuses what is too long or unprintable, has the rest split, and then checks host, port,
 * encryption and path in that order, which decides the error reported.
 */
#include "engine/config/connections/base_url.h"

#include <algorithm>

#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"

namespace tarv::connections {
namespace {

bool isPort(std::string_view text) {
  // A port that can't be read becomes 0 and fails like a real 0.
  return text.size() <= 5 && text::parseNumber<std::uint16_t>(text).value_or(0) > 0;
}

// Printable, also behind its "%41".
bool isPath(std::string_view path) {
  for (std::size_t i = 0; i < path.size(); ++i) {
    const char c = path[i];
    if (text::isLetterOrDigit(c) || std::string_view("/-._~!$&'()*+,;=:@").contains(c)) continue;
    const std::string_view code = path.substr(i, 3);
    // A valid escape turns three characters into one byte; other results have a different length
    // and are refused.
    const std::string byte = url::percentDecode(code);
    // Bytes from 0x80 up fail whether char is signed or not: they are either below 0x20 or above
    // 0x7e.
    if (c != '%' || code.size() != 3 || byte.size() != 1 || byte[0] < 0x20 || byte[0] > 0x7e) return false;
    i += 2;
  }
  return true;
}

}  // namespace

Result<> checkBaseUrl(std::string_view url) {
  if (url.size() > 2048) return fail(Error::LimitExceeded);
  const auto printable = [](char c) { return c >= 0x21 && c <= 0x7e && c != '\\'; };
  if (!std::ranges::all_of(url, printable)) return fail(Error::InvalidBaseUrl);

  const auto parts = url::splitUrl(url);
  if (!parts) {
    const bool other = parts.error() == url::UrlSplitFailure::unsupportedScheme && url.contains("://");
    return fail(other ? Error::InsecureBaseUrl : Error::InvalidBaseUrl);
  }
  const std::string_view host = parts->host;
  const bool validHost = host.starts_with('[') ? url::hostAddress(host).has_value() : url::isHostName(host);
  // A missing port is checked as "1", which passes.
  if (!validHost || parts->hasUserinfo || parts->query || parts->fragment ||
      !isPort(parts->port.value_or("1")))
    return fail(Error::InvalidBaseUrl);
  const bool local = host == "localhost" || host == "127.0.0.1" || host == "[::1]";
  if (!parts->encrypted() && !local) return fail(Error::InsecureBaseUrl);
  if (!isPath(parts->path)) return fail(Error::InvalidBaseUrl);
  return {};
}

}  // namespace tarv::connections
