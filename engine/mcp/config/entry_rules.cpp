/*
 * Tests the addresses, header names and variable names of server entries, working on the text
 * alone and keeping no state. The checks that answer with a clause give the first one that
 * applies.
 */
#include "engine/mcp/config/entry_rules.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/net/url.h"

namespace tarv::mcp_config {

std::string_view urlProblem(std::string_view url) {
  const auto isSpaceOrControl = [](char c) { return c == ' ' || text::isControl(c); };
  if (std::ranges::any_of(url, isSpaceOrControl)) {
    return "its \"url\" has a space or control character in it; remove it, or write a space as %20";
  }
  const auto parts = url::splitUrl(url);
  if (!parts) {
    // Without "://" the text may not have been meant to have a scheme, so it isn't told to change
    // it.
    const bool hasScheme = url.find("://") != url.npos;
    if (parts.error() == url::UrlSplitFailure::unsupportedScheme && hasScheme)
      return "its \"url\" must start with https:// (or http:// for localhost)";
    if (parts.error() == url::UrlSplitFailure::missingHost) return "its \"url\" has no host name";
    return "its \"url\" isn't valid";
  }
  if (parts->hasUserinfo) return "its \"url\" has a user name or password in it; remove it";
  if (parts->fragment) return "its \"url\" has a #fragment; remove it";
  // A port that is there but empty, as in "host:", is refused; with no port given, `port` holds
  // nothing and passes.
  if (parts->port && parts->port->empty()) return "its \"url\" isn't valid";
  if (!parts->encrypted() && !net::hostIsLoopback(parts->host))
    return "tarv uses plain http only for localhost, 127.0.0.1 and [::1]; use https";
  return {};
}

std::string_view headersProblem(const McpServerConfig::Pairs& headers) {
  constexpr std::string_view invalid = "its \"headers\" isn't valid";
  const auto isValid = [](const auto& header) {
    const auto& [name, value] = header;
    // Tab is the only control character that a value may have. A line break in it could end the
    // header early and begin another.
    return text::isName(name, name.size(), "!#$%&'*+-.^_|~`") &&
           std::ranges::none_of(value, [](char c) { return text::isControl(c) && c != '\t'; });
  };
  for (auto header = headers.begin(); header != headers.end(); ++header) {
    const auto sameName = [&](const auto& other) {
      return text::equalsIgnoreCase(other.first, header->first);
    };
    // Each header is compared with those before it, ignoring case, so "X-Id" followed by "x-id"
    // makes the whole list invalid.
    if (!isValid(*header) || std::any_of(headers.begin(), header, sameName)) return invalid;
  }
  return {};
}

bool isReservedHeader(std::string_view name) {
  // The names below are in lower case, so the name is lowered first; "HOST" is reserved too.
  const std::string lowered = text::lowered(name);
  return lowered.starts_with("mcp-param-") ||
         text::isOneOf(lowered, {"host", "accept", "accept-encoding", "connection", "content-type",
                                 "content-length", "transfer-encoding", "last-event-id", "mcp-session-id",
                                 "mcp-protocol-version", "mcp-method", "mcp-name"});
}

bool isAuthorizationHeader(std::string_view name) {
  return text::equalsIgnoreCase(name, "authorization");
}

bool isVariableName(std::string_view name) {
  // A digit can't come first, so "1KEY" is refused.
  return text::isName(name, name.size(), "_") && !text::isDigit(name[0]);
}

}  // namespace tarv::mcp_config
