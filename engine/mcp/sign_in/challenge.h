// What a server wants of a request that it refused: the Bearer challenge of a WWW-Authenticate header.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::mcp_oauth {

struct BearerChallenge {
  std::string resourceMetadata;  // where the server describes its sign-in
  std::vector<std::string> scopes;
  std::string error;
  std::string description;

  bool wantsMoreAccess() const { return error == "insufficient_scope"; }
};

// All empty when the header holds none.
BearerChallenge parseChallenge(std::string_view header);

// Words with blanks between them, as scopes are written; and back.
std::vector<std::string> splitScopes(std::string_view text);
std::string joinScopes(const std::vector<std::string>& scopes);
// Adds those that are missing.
void addScopes(std::vector<std::string>& scopes, const std::vector<std::string>& more);

}  // namespace tarv::mcp_oauth
