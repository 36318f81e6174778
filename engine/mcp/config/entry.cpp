/*
 * Turns one server's JSON entry into an McpServerConfig, or answers the first reason why it can't
 * be used. `readEntry` settles the transport from "type", reads the members that all transports
 * share, and then hands over to `readCommand` for a local program or to `readAddress` for a remote
 * server, which goes on to headers and OAuth. The readers of optional members accept an absent
 * one, and TRY passes their refusals up. Some members are accepted without effect and noted in
 * `ignored`, so they don't cost the user the server.
 */
#include "engine/mcp/config/entry.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "engine/mcp/config/entry_rules.h"

namespace tarv::detail {
// For TRY: a refusal here is a clause for the user.
template <class T>
T take(std::expected<T, std::string_view>& result) {
  // A void result has nothing to hand over. Any other value is moved out, so `result` mustn't be
  // used for it again.
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace tarv::detail

namespace tarv::mcp_config {
namespace {

using Problem = std::expected<void, std::string_view>;
using Pairs = McpServerConfig::Pairs;

// The reason is a view and isn't copied, so its text must outlive the answer. The callers here
// pass string literals, or views of literals that the rule checks answer.
std::unexpected<std::string_view> refuse(std::string_view reason) {
  return std::unexpected(reason);
}

// A single item that isn't a string refuses the whole array; an empty array is accepted.
std::expected<std::vector<std::string>, std::string_view> readTexts(const json::Value& value,
                                                                    std::string_view refusal) {
  if (!value.array()) return refuse(refusal);
  std::vector<std::string> texts;
  for (const json::Value& item : *value.array()) {
    if (!item.string()) return refuse(refusal);
    texts.push_back(*item.string());
  }
  return texts;
}

// A null pointer stands for an absent member and gives no pairs. A JSON null is refused, unlike in
// `readText`, because it isn't an object.
std::expected<Pairs, std::string_view> readPairs(const json::Value* value, std::string_view refusal) {
  Pairs pairs;
  if (!value) return pairs;
  if (!value->object()) return refuse(refusal);
  for (const json::Member& member : *value->object()) {
    if (!member.value.string()) return refuse(refusal);
    pairs.emplace_back(member.key, *member.value.string());
  }
  return pairs;
}

// Absent, null, or a text that isn't blank.
std::expected<std::optional<std::string>, std::string_view> readText(const json::Value& object,
                                                                     std::string_view name,
                                                                     std::string_view refusal) {
  const json::Value* value = object.find(name);
  if (!value || value->isNull()) return std::nullopt;
  if (!value->string() || text::isBlank(*value->string())) return refuse(refusal);
  return *value->string();
}

template <class T>
Problem readNumber(const json::Value& object, std::string_view name, std::uint64_t least, T& number,
                   std::string_view refusal) {
  const json::Value* value = object.find(name);
  if (!value) return {};
  const auto read = value->unsignedInteger();
  // The range is checked before the cast, which would otherwise wrap: for the 8-bit `restarts`,
  // 256 is refused and doesn't become 0. When the member is absent, `number` keeps the caller's
  // default.
  if (!read || *read < least || *read > std::numeric_limits<T>::max()) return refuse(refusal);
  number = static_cast<T>(*read);
  return {};
}

// An absent member leaves `on` as the caller set it. Only a JSON boolean is accepted, so the text
// "true" is refused.
Problem readSwitch(const json::Value& object, std::string_view name, bool& on, std::string_view refusal) {
  const json::Value* value = object.find(name);
  if (!value) return {};
  if (!value->boolean()) return refuse(refusal);
  on = *value->boolean();
  return {};
}

std::expected<McpOAuthConfig, std::string_view> readOAuth(const json::Value& value) {
  constexpr std::string_view invalid = "its \"oauth\" isn't valid";
  if (!value.object()) return refuse(invalid);
  McpOAuthConfig oauth;
  oauth.resource = TRY(readText(value, "resource", invalid));
  oauth.issuer = TRY(readText(value, "issuer", invalid));
  oauth.clientId = TRY(readText(value, "client_id", invalid));
  oauth.clientSecretEnv = TRY(readText(value, "client_secret_env", invalid));
  oauth.clientMetadataUrl = TRY(readText(value, "client_metadata_url", invalid));
  if (const json::Value* scopes = value.find("scopes")) oauth.scopes = TRY(readTexts(*scopes, invalid));
  // `emplace` gives the optional a value for `readNumber` to fill, so it may run only when the
  // member is there. Otherwise an absent port would look like one that was set.
  if (value.find("callback_port")) {
    TRY(readNumber(value, "callback_port", 1, oauth.callbackPort.emplace(), invalid));
  }

  // A variable for the secret is accepted only together with a "client_id", and only if it has the
  // form of a variable's name.
  const bool secretFits =
      !oauth.clientSecretEnv || (oauth.clientId && isVariableName(*oauth.clientSecretEnv));
  const bool resourceFits = !oauth.resource || urlProblem(*oauth.resource).empty();
  const auto isDocument = [](const std::string& url) {
    // `parts` may be used only after `urlProblem` has found nothing, since that includes a
    // successful split; keep this order. The address must also be encrypted and have more than
    // slashes for a path: "/" is refused, "/client.json" passes.
    const auto parts = url::splitUrl(url);
    return urlProblem(url).empty() && parts->encrypted() && parts->path.find_first_not_of('/') != url.npos;
  };
  if (!secretFits || !resourceFits || (oauth.clientMetadataUrl && !isDocument(*oauth.clientMetadataUrl)))
    return refuse(invalid);
  return oauth;
}

// "npx" with "args", or all of it in one array.
Problem readCommand(const json::Value& value, McpServerConfig& server) {
  constexpr std::string_view invalid = "it needs a \"command\", with any \"args\" as strings";
  const json::Value* command = value.find("command");
  if (!command) return refuse(invalid);
  if (command->string()) {
    server.command = *command->string();
    if (const json::Value* args = value.find("args")) server.args = TRY(readTexts(*args, invalid));
  } else {
    // The array ["npx", "-y", "tool"] becomes the command "npx" with the arguments "-y" and
    // "tool". An empty array has no first text to take and is refused. In this form a separate
    // "args" isn't looked at.
    server.args = TRY(readTexts(*command, invalid));
    if (server.args.empty()) return refuse(invalid);
    server.command = std::move(server.args.front());
    server.args.erase(server.args.begin());
  }
  return {};
}

Problem readHeaders(const json::Value& value, ReadEntry& entry) {
  constexpr std::string_view invalid = "its \"headers\" isn't valid";
  constexpr std::string_view authorization =
      "tarv won't send its Authorization header; put the token in \"bearer_token_env\", or sign in with "
      "login";
  McpServerConfig& server = entry.server;
  server.headers = TRY(readPairs(value.find("headers"), invalid));
  server.headerEnv = TRY(readPairs(value.find("header_env"), invalid));
  const auto isAuthorization = [](const auto& header) { return isAuthorizationHeader(header.first); };
  // In "headers", Authorization is let through for a project's file alone and stays in
  // `server.headers`. In "header_env" it is refused whatever the source.
  if ((server.source != McpConfigSource::project && std::ranges::any_of(server.headers, isAuthorization)) ||
      std::ranges::any_of(server.headerEnv, isAuthorization)) {
    return refuse(authorization);
  }
  // Reserved headers are dropped before `headersProblem` looks at the rest, so they can't refuse
  // the entry: "Host" given twice is noted twice in `ignored`, and the server is still read.
  for (Pairs* headers : {&server.headers, &server.headerEnv}) {
    // Guides tell people to set such headers; that is no reason to go without the server.
    std::erase_if(*headers, [&](const auto& header) {
      if (!isReservedHeader(header.first)) return false;
      entry.ignored.push_back(
          fmt::format("the header {}, which tarv sets itself", text::truncateWithEllipsis(header.first, 80)));
      return true;
    });
    if (const auto problem = headersProblem(*headers); !problem.empty()) return refuse(problem);
  }
  // The values of "header_env" are names of variables and not the content to send, so each must
  // have the form of such a name.
  const auto namesVariable = [](const auto& header) { return isVariableName(header.second); };
  if (!std::ranges::all_of(server.headerEnv, namesVariable)) return refuse(invalid);
  return {};
}

Problem readAddress(const json::Value& value, ReadEntry& entry) {
  McpServerConfig& server = entry.server;
  const std::string* url = json::stringMember(value, "url");
  if (!url) return refuse("its \"url\" isn't valid");
  server.url = *url;
  // An address with references is checked when they are known.
  if (url->find("${") == url->npos) {
    if (const auto problem = urlProblem(*url); !problem.empty()) return refuse(problem);
  }
  TRY(readHeaders(value, entry));
  constexpr std::string_view invalidToken = "its \"bearer_token_env\" isn't valid";
  // What is kept is the name of the variable that holds the token, not the token.
  server.bearerTokenEnv = TRY(readText(value, "bearer_token_env", invalidToken));
  if (server.bearerTokenEnv && !isVariableName(*server.bearerTokenEnv)) return refuse(invalidToken);
  if (const json::Value* oauth = value.find("oauth")) server.oauth = TRY(readOAuth(*oauth));
  return {};
}

// The match is exact and heeds case, so "HTTP" gives nothing and `readEntry` refuses the entry.
std::optional<McpTransport> readType(const json::Value& value) {
  if (!value.string()) return {};
  const std::string& type = *value.string();
  if (type == "local" || type == "stdio") return McpTransport::stdio;
  if (type == "http" || type == "streamable-http") return McpTransport::http;
  if (type == "sse") return McpTransport::sse;
  return {};
}

}  // namespace

std::expected<ReadEntry, std::string_view> readEntry(std::string_view name, const json::Value& value,
                                                     McpConfigSource source) {
  if (!value.object()) return refuse("it isn't a JSON object");
  // A name that sanitizing would change is refused rather than altered, so the name kept is the
  // one in the file and can be shown as it is.
  if (name.empty() || text::sanitized(name) != name)
    return refuse("its name has a character tarv won't print");
  ReadEntry entry;
  McpServerConfig& server = entry.server;
  server.name = name;
  server.source = source;

  // With neither "type" nor "url" the transport keeps its default. A "url" alone is refused here,
  // so that the user learns which member to add and isn't asked for a "command".
  const json::Value* type = value.find("type");
  if (type) {
    const auto transport = readType(*type);
    if (!transport) return refuse("its \"type\" isn't valid");
    server.transport = *transport;
  } else if (value.find("url")) {
    return refuse("it has a \"url\" but no \"type\"; add \"type\": \"http\"");
  }
  TRY(readSwitch(value, "enabled", server.enabled, "its \"enabled\" isn't valid"));
  TRY(readSwitch(value, "shared", server.shared, "its \"shared\" isn't valid"));
  bool required = false;
  TRY(readSwitch(value, "required", required, "its \"required\" isn't valid"));
  TRY(readNumber(value, "startup_timeout_ms", 1, server.startupTimeoutMs,
                 "its \"startup_timeout_ms\" isn't valid"));
  TRY(readNumber(value, "operation_timeout_ms", 1, server.operationTimeoutMs,
                 "its \"operation_timeout_ms\" isn't valid"));
  // `restarts` starts from the default, so an absent member, or one equal to the default, leaves
  // no note. Another value from 0 to 255 is noted in `ignored`, and `server.restartLimit` stays as
  // it was. In the same way "required" is noted only when it is true.
  std::uint8_t restarts = server.restartLimit;
  TRY(readNumber(value, "restart_limit", 0, restarts, "its \"restart_limit\" isn't valid"));
  if (required) entry.ignored.push_back("\"required\", which tarv ignores");
  if (restarts != server.restartLimit) entry.ignored.push_back("\"restart_limit\", which tarv ignores");

  // When both members are there "environment" wins, and "env" isn't even checked.
  const json::Value* environment = value.find("environment");
  server.env = TRY(readPairs(environment ? environment : value.find("env"), "its \"env\" isn't valid"));
  // The transport must be settled by now, because it decides which members are needed.
  TRY(server.transport == McpTransport::stdio ? readCommand(value, server) : readAddress(value, entry));
  return entry;
}

// Looser than `readEntry`: one telling member of the right kind is enough. An object with a "url"
// but no "type" counts as an entry here, though `readEntry` would refuse it.
bool looksLikeEntry(const json::Value& value) {
  if (!value.object()) return false;
  const json::Value* command = value.find("command");
  const json::Value* type = value.find("type");
  return (command && (command->string() || command->array())) || json::stringMember(value, "url") ||
         (type && readType(*type));
}

}  // namespace tarv::mcp_config
