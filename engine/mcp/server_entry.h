// One MCP server as it is configured, whoever names it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace tarv {

enum class McpTransport : std::uint8_t { stdio, http, sse };  // sse: known, but not spoken
enum class McpConfigSource : std::uint8_t {
  user,     // mcp.json in the engine's home folder
  session,  // a client of the protocol server
  project,  // .mcp.json in the workspace
  mod,
};
enum class McpApproval : std::uint8_t { undecided, approved, rejected };  // of a project's server

struct McpOAuthConfig {
  std::optional<std::string> resource;
  std::optional<std::string> issuer;
  std::optional<std::string> clientId;
  std::optional<std::string> clientSecretEnv;  // the variable that holds it, never the secret
  std::optional<std::string> clientMetadataUrl;
  std::optional<std::vector<std::string>> scopes;
  std::optional<std::uint16_t> callbackPort;

  bool operator==(const McpOAuthConfig&) const = default;
};

struct McpServerConfig {
  using Pairs = std::vector<std::pair<std::string, std::string>>;

  std::string name;
  std::string origin;                            // the file that names it, as people are shown it, or the mod
  std::optional<std::string> unavailableReason;  // why it can't be started as configured
  std::string digest;  // of a project's entry as it stands in the file: what the user approves

  // As people are shown it: without what variables hold.
  std::string written;  // the command as they type it, or the address; empty: nothing is secret
  std::vector<std::string> sets,
      reads;  // variables: that the program gets, and that the entry takes values from

  // Of a program.
  std::string command;
  std::vector<std::string> args;
  std::string workingFolder;  // empty: chosen at its start
  std::string modFolder;      // of a mod's: where the program must lie
  Pairs env;                  // added to the few variables that every server gets

  // Of an address.
  std::string url;
  Pairs headers;
  Pairs headerEnv;  // header name, and the variable that holds its value
  std::optional<std::string> bearerTokenEnv;
  std::optional<McpOAuthConfig> oauth;

  std::uint32_t startupTimeoutMs = 30'000;
  std::uint32_t operationTimeoutMs = 300'000;
  std::uint8_t restartLimit = 1;

  McpTransport transport = McpTransport::stdio;
  McpConfigSource source = McpConfigSource::user;
  McpApproval approval = McpApproval::undecided;  // counts for a project's server only
  bool enabled = true;
  bool required = false;
  bool alwaysLoaded = false;  // its tools are always before the model, not behind the toolbox
  bool shared = true;         // one process may serve several sessions

  bool operator==(const McpServerConfig&) const = default;
};

}  // namespace tarv
