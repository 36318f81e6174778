// The teams of an account at the maker's gateway: requests are billed to one of them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/auth/store/saved_login.h"
#include "engine/base/call_control.h"

namespace tarv {

struct GatewayTeam {
  std::string id;
  std::string slug;
  std::string name;      // as people know it; never empty
  bool limited = false;  // needs a sign-in of its own first
  bool singleSignOn = false;
};

namespace teams {

// In the server's order. Errors: TeamRequestFailed, InvalidTeamsResponse, those of the network.
Result<std::vector<GatewayTeam>> list(const std::string& issuer, const SecretString& accessToken,
                                      const CallControl& control);

// The one of the sign-in that is saved, else of the one that was dropped last; null when there is none.
const GatewayTeam* findKept(const std::vector<GatewayTeam>& teams);

}  // namespace teams

}  // namespace tarv
