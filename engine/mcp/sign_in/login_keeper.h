// Gives connections to remote MCP servers the saved login, and renews it: of many tarvs that find the same
// one expired, one asks for a new one and the others take that.
#pragma once

#include <expected>
#include <mutex>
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

  // What the user is to be told, once; else empty.
  std::string takeNotice();

 private:
  using Found = Result<std::optional<McpLogin>>;
  using Renewed = std::expected<McpLogin, std::optional<McpRefusal>>;
  // A renewed login that the disk didn't take. The refresh token of the one there is used up.
  struct Unsaved {
    McpLoginOwner owner;
    SecretString onDisk;  // the access token of that one
    McpLogin login;
  };

  Found find(const McpLoginOwner& owner);
  Renewed renewLogin(const McpLoginOwner& owner, const SecretString& refused, const CallControl& control);
  Renewed keep(const McpLoginOwner& owner, const SecretString& before, McpLogin login);
  void giveUp(const McpLoginOwner& owner, const McpLogin& login, const McpRefusal& refusal);
  SecretString tokenOnDisk(const McpLoginOwner& owner, const SecretString& known);

  const std::string workspace_;
  std::mutex mutex_;  // guards the rest
  std::vector<Unsaved> unsaved_;
  std::string notice_;
  bool failureTold_ = false;
};

namespace mcpLogins {

// "The sign-in server refused to renew the saved login (invalid_grant)"
std::string describeRefusal(std::string_view server, const McpRefusal& refusal);

}  // namespace mcpLogins
}  // namespace tarv
