// The saved logins of remote MCP servers, shared by all tarvs of the user:
// mcp-credentials/credentials-v3.json in the home folder.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/auth/oauth/token.h"
#include "engine/base/files/lock_file.h"
#include "engine/mcp/server_entry.h"

namespace tarv {

struct McpLogin {
  SecretString accessToken;
  SecretString refreshToken;  // may be empty
  std::optional<std::int64_t> expiresAtMs;
  std::int64_t skewMs = 30'000;  // renewed so long before it expires
  std::string tokenEndpoint;
  std::string revocationEndpoint;  // may be empty
  std::string resource;            // what the tokens are for; may be empty
  ClientAuth client;
  std::vector<std::string> scopes;  // granted
  std::vector<std::string> stepUp;  // that the server has asked for since

  bool isDue() const;
  // Takes over what a token endpoint has answered.
  void take(OAuthTokenResponse tokens);
};

// Whose login it is. A server with another address is another server, whatever its name.
struct McpLoginOwner {
  std::string name;
  std::string url;
  std::string workspace;  // of a project's server
  std::string mod;        // that brings the server

  bool operator==(const McpLoginOwner&) const = default;
};

// Why a login is of no use any more.
struct McpRefusal {
  enum class Kind : std::uint8_t { login, renewal };
  Kind kind;
  int status = 0;           // of HTTP
  std::string code;         // "invalid_grant"; may be empty
  std::string description;  // the server's words; not kept
};

namespace mcpLogins {

McpLoginOwner ownerOf(const McpServerConfig& server, std::string_view workspace);

// Errors: HomeNotSet, CredentialStoreUnreadable (damaged, or saved by a newer tarv), LockBusy, those of the
// disk.
Result<std::optional<McpLogin>> find(const McpLoginOwner& owner);
Result<> save(const McpLoginOwner& owner, const McpLogin& login);
// Only as long as the saved login has this access token; without a new one it is removed. False: it is
// another one by now, or none.
Result<bool> replace(const McpLoginOwner& owner, const SecretString& accessToken,
                     const std::optional<McpLogin>& login);
// Whether there was one.
Result<bool> remove(const McpLoginOwner& owner);

// "~/.tarv/mcp-credentials/credentials-v3.json couldn't be written: the disk is full"
std::string describeWriteError(Error error);
std::string describeReadError(Error error);

// Held by whoever renews a login, so that two tarvs don't use up one refresh token. Nothing when another
// keeps it for longer than a renewal takes.
std::optional<fs::LockFile> lockRenewal(const McpLoginOwner& owner, const CancelToken& cancel);

// Keeps, for other tarvs and later ones, why a server's login was given up. Saving a new login forgets it.
void noteDropped(const McpLoginOwner& owner, const McpRefusal& refusal);
std::optional<McpRefusal> findDropped(const McpLoginOwner& owner);

}  // namespace mcpLogins
}  // namespace tarv
