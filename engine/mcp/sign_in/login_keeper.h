// Gives connections to remote MCP servers the saved login, and renews it: of many tarvs that find the same
// one expired, one asks for a new one and the others take that.
#pragma once

#include <string>

#include "engine/mcp/authorizer.h"
#include "engine/mcp/sign_in/logins.h"

namespace tarv {

class McpLoginKeeper final : public McpAuthorizer {
 public:
  explicit McpLoginKeeper(std::string workspace) : workspace_(std::move(workspace)) {}

  std::optional<SecretString> authorization(const McpServerConfig& server,
                                            const CallControl& control) override;
  Renewal renew(const McpServerConfig& server, int status, std::string_view challenge,
                const SecretString& refused, const CallControl& control) override;

 private:
  const std::string workspace_;
};

namespace mcpLogins {

// "The sign-in server refused to renew the saved login (invalid_grant)"
std::string describeRefusal(std::string_view server, const McpRefusal& refusal);

}  // namespace mcpLogins
}  // namespace tarv
