/*
 * Asks an issuer for its OpenID configuration and takes three endpoints from it. The answer passes
 * from the status to the JSON, then to the required members and the issuer's name, and only then
 * are the endpoints returned.
 */
#include "engine/auth/oauth/discovery.h"

#include "engine/base/json/json.h"

namespace tarv::oauth {

Result<Endpoints> discover(const std::string& issuer, const CallControl& control) {
  const Response answer =
      TRY(exchange({.url = issuer + "/.well-known/openid-configuration", .control = control}));
  if (!answer.ok()) return fail(Error::OAuthRequestFailed);
  const auto document = json::parseObject(answer.body.view());
  if (!document) return fail(Error::InvalidOAuthResponse);
  const auto value = [&](std::string_view name) { return std::string(json::textMember(*document, name)); };
  const Endpoints endpoints{value("device_authorization_endpoint"), value("token_endpoint"),
                            value("revocation_endpoint")};
  if (value("issuer").empty() || endpoints.deviceAuthorization.empty() || endpoints.token.empty())
    return fail(Error::InvalidOAuthResponse);
  // Compared letter by letter, so even a slash at the end makes a different issuer.
  if (value("issuer") != issuer) return fail(Error::InvalidIssuer);
  if (!isLoopbackUrl(issuer, true)) return endpoints;
  for (const std::string& url : {endpoints.deviceAuthorization, endpoints.token, endpoints.revocation}) {
    // A missing revocation endpoint is allowed and has no address to check.
    if (!url.empty() && !isLoopbackUrl(url, false)) return fail(Error::InvalidE2EOAuthEndpoint);
  }
  return endpoints;
}

}  // namespace tarv::oauth
