/*
 * Turns a server's configuration into what is needed to start or reach it, or into the reason why
 * that can't be done. heldBack comes first: it checks consent, transport and the environment
 * variables that headers or the sign-in rely on, and describe puts its answer into words. Only
 * then do commandOf, for a program, and headersOf, for an address, make sense. Variables are read
 * from the environment at each call and nothing is kept between calls. The remaining functions
 * produce text for people, which names variables but doesn't read their values.
 */
#include "engine/mcp/launch.h"

#include <fmt/format.h>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"

namespace tarv::mcp {
namespace {

// The parameter is unsigned so that bytes of UTF-8 from 0x80 on don't become negative and count as
// control characters. A tab is allowed.
bool fitsHeader(std::string_view value) {
  return std::ranges::none_of(value, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7f; });
}

std::optional<HeldBack> checkVariable(const std::string& name) {
  const auto value = env::get(name);
  if (!value) return HeldBack{McpServerState::missingVariable, name};
  if (!fitsHeader(*value)) return HeldBack{McpServerState::invalidVariable, name};
  return std::nullopt;
}

}  // namespace

// The first reason found is the one reported, so the order matters: a server that is disabled or
// not approved is turned away before its variables are looked at.
std::optional<HeldBack> heldBack(const McpServerConfig& server) {
  using enum McpServerState;
  if (!server.enabled) return HeldBack{disabled, {}};
  // Approval counts only for servers that come from the project; for others the field is ignored.
  if (server.source == McpConfigSource::project && server.approval != McpApproval::approved)
    return HeldBack{server.approval == McpApproval::rejected ? rejected : waitingForApproval, {}};
  if (server.transport == McpTransport::sse || server.unavailableReason) return HeldBack{notSupported, {}};
  for (const auto& [header, variable] : server.headerEnv) {
    if (auto reason = checkVariable(variable)) return reason;
  }
  // With a bearer token the OAuth secret is not looked at, so a missing one doesn't hold the
  // server back.
  if (server.bearerTokenEnv) return checkVariable(*server.bearerTokenEnv);
  // A client secret is needed only together with a client id.
  const bool hasSecret = server.oauth && server.oauth->clientId && server.oauth->clientSecretEnv;
  return hasSecret ? checkVariable(*server.oauth->clientSecretEnv) : std::nullopt;
}

std::string describe(const HeldBack& reason, const McpServerConfig& server) {
  switch (reason.state) {
    case McpServerState::disabled:
      return "the server is disabled";
    case McpServerState::waitingForApproval:
      return "the project server is waiting for approval";
    case McpServerState::rejected:
      return "the project server was rejected";
    case McpServerState::missingVariable:
      return fmt::format("it needs {} set before tarv starts", reason.variable);
    case McpServerState::invalidVariable:
      return fmt::format(
          "it can't use {}: its value holds a line break or another character a header can't carry",
          reason.variable);
    // Meant for notSupported, which heldBack gives for two causes: a recorded reason, or else the
    // SSE transport.
    default:
      return server.unavailableReason.value_or("HTTP+SSE servers are not supported");
  }
}

// Nothing else of the engine's environment: it may hold keys that are none of the server's business.
Command commandOf(const McpServerConfig& server, const Surroundings& surroundings) {
  // The program itself is the first argument; the configured ones follow it.
  Command command{.arguments = {server.command}, .environment = {}, .folder = server.workingFolder};
  command.arguments.insert(command.arguments.end(), server.args.begin(), server.args.end());
  for (const char* name : {"HOME", "LOGNAME", "PATH", "SHELL", "TERM", "USER"}) {
    const auto value = env::get(name);
    // Some shells export functions as values that begin with "()"; these are not handed on.
    if (value && !value->starts_with("()")) command.environment[name] = *value;
  }
  // Comes after the inherited variables, so that a configured PATH replaces the engine's.
  for (const auto& [name, value] : server.env) command.environment[name] = value;
  if (command.folder.empty()) {
    // A shared server may serve several sessions, so it starts in the home folder and not in the
    // workspace of one of them.
    const bool usersOwn = server.source == McpConfigSource::user && server.shared;
    command.folder = usersOwn ? surroundings.userHome : surroundings.workspace;
  }
  return command;
}

// Reads the variables again; the empty fallbacks matter only if one has gone since heldBack
// checked it.
std::vector<net::Header> headersOf(const McpServerConfig& server) {
  std::vector<net::Header> headers;
  for (const auto& [name, value] : server.headers) headers.emplace_back(name, value);
  for (const auto& [name, variable] : server.headerEnv)
    headers.emplace_back(name, env::get(variable).value_or(""));
  if (server.bearerTokenEnv)
    headers.emplace_back("Authorization",
                         net::bearer(SecretString(env::get(*server.bearerTokenEnv).value_or(""))));
  return headers;
}

// Looks at the bearer token first, then at headers from variables, then at fixed ones. Header
// names are compared without regard to case, as HTTP does. The answer never holds the credential
// itself.
std::optional<std::string> ownLogin(const McpServerConfig& server) {
  const auto isAuthorization = [](const auto& header) {
    return text::equalsIgnoreCase(header.first, "Authorization");
  };
  if (server.bearerTokenEnv) return "the token in $" + *server.bearerTokenEnv;
  const auto named = std::ranges::find_if(server.headerEnv, isAuthorization);
  if (named != server.headerEnv.end()) return "the Authorization header in $" + named->second;
  if (std::ranges::any_of(server.headers, isAuthorization)) return "its Authorization header";
  return std::nullopt;
}

// The target as it was written in the configuration comes first, if it is known.
std::string shownTarget(const McpServerConfig& server) {
  if (!server.written.empty()) return server.written;
  return server.transport == McpTransport::stdio ? commandLine(server) : server.url;
}

// Empty for a server that is reached by address.
std::string commandLine(const McpServerConfig& server) {
  if (server.transport != McpTransport::stdio) return {};
  std::string line = text::quoteArgument(server.command);
  for (const std::string& argument : server.args) line += ' ' + text::quoteArgument(argument);
  return line;
}

}  // namespace tarv::mcp
