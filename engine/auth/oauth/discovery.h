// OpenID discovery: an issuer names its own endpoints.
#pragma once

#include "engine/auth/oauth/request.h"

namespace tarv::oauth {

struct Endpoints {
  std::string deviceAuthorization;
  std::string token;
  std::string revocation;  // empty: it has none
};

// The issuer must name itself as it was asked for. One on this machine, as tests have it, may send us nowhere
// else. Errors: OAuthRequestFailed, InvalidOAuthResponse, InvalidIssuer, InvalidE2EOAuthEndpoint, those of
// exchange.
Result<Endpoints> discover(const std::string& issuer, const CallControl& control);

}  // namespace tarv::oauth
