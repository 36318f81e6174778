/*
 * Checks the proxy variables and the gateway address before they are used, and appends a notice
 * for each problem found. Nothing is changed or returned: the caller's list is the only result,
 * and the notices already in it stay. The gateway's value is quoted in its notice, so it is
 * redacted, sanitized and shortened first.
 */
#include "engine/config/settings/env_notices.h"

#include <fmt/format.h>

#include <span>

#include "engine/base/secrets/redact.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/net/proxy.h"
#include "engine/net/url.h"

namespace tarv::settings {
namespace {

// Only the first variable that is set counts, as for the requests themselves.
void checkProxy(std::span<const std::string_view> variables, std::vector<SettingsNotice>& notices) {
  // Blank variables are passed over. The first one with text decides, good or bad, and the later
  // ones are not looked at: a broken https_proxy is reported even when HTTPS_PROXY is fine.
  for (const std::string_view variable : variables) {
    const std::string_view value = text::trim(env::get(variable).value_or(""), " \t");
    if (value.empty()) continue;
    const net::ParsedProxy parsed = net::parseProxy(value);
    if (parsed.proxy) return;
    notices.push_back(
        {.kind = SettingsNoticeKind::unsupportedProxy,
         .message = parsed.unsupportedScheme.empty()
                        ? fmt::format("{} is not a valid proxy URL.", variable)
                        : fmt::format("{} names a {} proxy, which tarv does not support. Use an "
                                      "http:// proxy URL.",
                                      variable, parsed.unsupportedScheme)});
    return;
  }
}

// An empty answer means that there is nothing to report; addConnectionNotices relies on that for
// both `none` and `accepted`.
std::string_view refusalReason(net::EndpointUrl check) {
  switch (check) {
    case net::EndpointUrl::none:
    case net::EndpointUrl::accepted:
      return {};
    case net::EndpointUrl::invalidUrl:
      return "it is not a valid URL";
    case net::EndpointUrl::notHttp:
      return "it is not an http:// address";
    case net::EndpointUrl::hasCredentials:
      return "it has a user name or password";
    case net::EndpointUrl::noPort:
      return "it has no port";
    case net::EndpointUrl::hostNotLoopback:
      return "its host is not a loopback address";
  }
  return {};
}

}  // namespace

void addConnectionNotices(std::vector<SettingsNotice>& notices) {
  constexpr std::string_view https[] = {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"};
  constexpr std::string_view http[] = {"http_proxy", "HTTP_PROXY", "all_proxy", "ALL_PROXY"};
  checkProxy(https, notices);
  checkProxy(http, notices);

  const auto url = env::get("TARV_GATEWAY_BASE_URL");
  // An unset variable also gives an empty reason, so the code after the return can read *url
  // without another check.
  const std::string_view reason = url ? refusalReason(net::parseEndpointUrl(*url)) : std::string_view();
  if (reason.empty()) return;
  // Redacts the full value before it is cut, since a secret cut in half might no longer be
  // recognized.
  const std::string shown = text::sanitized(redact::redactSecrets(*url));
  // The cut falls at most 200 bytes in and never inside a UTF-8 character. The ellipsis is added
  // only when something was left out.
  const std::size_t cut = utf8::prefixLenAtBoundary(shown, 200);
  notices.push_back(
      {.kind = SettingsNoticeKind::refusedGatewayBaseUrl,
       .message = fmt::format("TARV_GATEWAY_BASE_URL={}{} can't be used: {}. This variable takes "
                              "only a loopback http:// address with a port, such as http://127.0.0.1:8080.",
                              shown.substr(0, cut), cut < shown.size() ? "…" : "", reason)});
}

}  // namespace tarv::settings
