/*
 * Turns a server's entry into the settings for signing in to it. Other servers get their entry's
 * values unchanged. For Slack's, what the entry leaves open is filled in, the client is set to the
 * known one, and the browser comes back to the localhost name.
 */
#include "engine/mcp/sign_in/client_settings.h"

#include "engine/base/system/env.h"
#include "engine/mcp/sign_in/challenge.h"
#include "engine/net/url.h"

namespace tarv::mcp_oauth {
namespace {

constexpr std::string_view slackOrigin = "https://mcp.slack.com";
constexpr std::string_view slackClient = "75829381057.93581642098573";
// Slack takes only clients that it knows, and sends the browser back only to this port.
constexpr std::uint16_t slackPort = 3118;
constexpr std::string_view slackScopes =
    "channels:history channels:read channels:write chat:write emoji:read files:write groups:history "
    "groups:read "
    "im:history im:read mpim:history mpim:read search:read.im search:read.mpim search:read.private "
    "search:read.public search:read.users users:read";

// A test's server stands in for Slack's when the entry names Slack's client.
bool isTestSlack(const std::string& url) {
  const auto origin = env::get("TARV_TEST_SLACK_ORIGIN");
  const auto parts = origin ? net::parseUrlParts(*origin) : std::nullopt;
  return parts && origin->starts_with("http://127.0.0.1:") && parts->path.empty() &&
         parts->portNumber() >= 1024 && url == std::string(*origin) + "/mcp";
}

bool isSlack(const McpServerConfig& server) {
  const std::string_view url = server.url;
  // The address must end or go on with "/" after the origin, so a longer host name that merely
  // begins alike doesn't match.
  const bool atSlack =
      url.starts_with(slackOrigin) && (url.size() == slackOrigin.size() || url[slackOrigin.size()] == '/');
  const auto client = server.oauth ? server.oauth->clientId : std::nullopt;
  if (!client) return atSlack;
  // An entry with a client of its own is left as it is, even at Slack's address.
  return *client == slackClient && (atSlack || isTestSlack(server.url));
}

}  // namespace

ClientSettings clientSettings(const McpServerConfig& server) {
  ClientSettings settings{.oauth = server.oauth.value_or(McpOAuthConfig())};
  if (!isSlack(server)) return settings;
  McpOAuthConfig& oauth = settings.oauth;
  settings.usesLocalhostName = true;
  oauth.clientId = slackClient;
  if (!oauth.callbackPort) oauth.callbackPort = slackPort;
  // An empty list counts as none given.
  if (!oauth.scopes || oauth.scopes->empty()) oauth.scopes = splitScopes(slackScopes);
  if (!oauth.resource) oauth.resource = server.url.substr(0, server.url.find('/', 8)) + "/";
  return settings;
}

}  // namespace tarv::mcp_oauth
