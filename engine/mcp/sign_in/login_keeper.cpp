#include "engine/mcp/sign_in/login_keeper.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/mcp/sign_in/challenge.h"
#include "engine/mcp/sign_in/tokens.h"
#include "engine/net/http.h"

namespace tarv {
namespace {

// Nothing also when the logins can't be read: most servers want none, and who wants one says so.
std::optional<McpLogin> findLogin(const McpLoginOwner& owner) {
  auto login = mcpLogins::find(owner);
  if (login) return std::move(*login);
  log::trace("mcp", "login of {} not read: {}", owner.name, errorName(login.error()));
  return {};
}

void giveUp(const McpLoginOwner& owner, const McpLogin& login, const McpRefusal& refusal) {
  const auto saved = findLogin(owner);
  if (saved && !(saved->accessToken == login.accessToken)) return;  // another tarv has a newer one
  if (const auto removed = mcpLogins::remove(owner); !removed)
    log::trace("mcp", "refused login of {} not removed: {}", owner.name, errorName(removed.error()));
  mcpLogins::noteDropped(owner, refusal);
}

using Renewed = std::expected<McpLogin, std::optional<McpRefusal>>;

// A login that is not the refused one any more. Without a refusal the renewal may succeed later.
Renewed renewLogin(const McpLoginOwner& owner, const SecretString& refused, const CallControl& control) {
  const auto lock = mcpLogins::lockRenewal(owner, control.cancel);
  auto login = findLogin(owner);  // another tarv may have renewed it while this one waited
  if (!login) return std::unexpected(mcpLogins::findDropped(owner));
  if (!(login->accessToken == refused)) return std::move(*login);
  if (login->refreshToken.empty()) return std::unexpected(std::nullopt);
  auto tokens = mcp_oauth::requestTokens(
      login->tokenEndpoint, {.kind = oauth::TokenForm::Kind::refresh, .value = login->refreshToken},
      login->resource, login->client, control);
  if (!tokens) {
    const mcp_oauth::TokenFailure& failure = tokens.error();
    log::trace("mcp", "login of {} not renewed: status={} {}", owner.name, failure.status, failure.code);
    if (!failure.final) return std::unexpected(std::nullopt);
    const McpRefusal refusal{McpRefusal::Kind::renewal, failure.status, failure.code, {}};
    giveUp(owner, *login, refusal);
    return std::unexpected(refusal);
  }
  login->take(std::move(*tokens));
  if (const auto saved = mcpLogins::save(owner, *login); !saved)
    log::trace("mcp", "renewed login of {} not saved: {}", owner.name, errorName(saved.error()));
  return std::move(*login);
}

}  // namespace

std::optional<SecretString> McpLoginKeeper::authorization(const McpServerConfig& server,
                                                          const CallControl& control) {
  const McpLoginOwner owner = mcpLogins::ownerOf(server, workspace_);
  const auto login = findLogin(owner);
  if (!login) return {};
  if (!login->isDue() || login->refreshToken.empty()) return net::bearer(login->accessToken);
  const Renewed renewed = renewLogin(owner, login->accessToken, control);
  if (renewed) return net::bearer(renewed->accessToken);
  if (renewed.error()) return {};
  return net::bearer(login->accessToken);  // it may still be good: the margin is long
}

McpAuthorizer::Renewal McpLoginKeeper::renew(const McpServerConfig& server, int status,
                                             std::string_view header, const SecretString& refused,
                                             const CallControl& control) {
  const McpLoginOwner owner = mcpLogins::ownerOf(server, workspace_);
  const mcp_oauth::BearerChallenge challenge = mcp_oauth::parseChallenge(header);
  auto login = findLogin(owner);
  if (!login) {
    const auto dropped = mcpLogins::findDropped(owner);
    return {.problem = dropped ? mcpLogins::describeRefusal(server.name, *dropped) : ""};
  }
  if (!(net::bearer(login->accessToken) == refused))
    return {.authorization = net::bearer(login->accessToken)};
  if (status == 403 || challenge.wantsMoreAccess()) {
    mcp_oauth::addScopes(login->stepUp, challenge.scopes);
    if (const auto saved = mcpLogins::save(owner, *login); !saved)
      log::trace("mcp", "wanted scopes of {} not noted: {}", server.name, errorName(saved.error()));
    return {.problem = text::collapseToOneLine(server.name, 160) + " asks for more access"};
  }
  const Renewed renewed = renewLogin(owner, login->accessToken, control);
  if (renewed) return {.authorization = net::bearer(renewed->accessToken)};
  if (renewed.error()) return {.problem = mcpLogins::describeRefusal(server.name, *renewed.error())};
  if (!login->refreshToken.empty())
    return {.problem = "the sign-in server couldn't be reached to renew the login"};
  const McpRefusal refusal{McpRefusal::Kind::login, status, challenge.error, challenge.description};
  giveUp(owner, *login, refusal);
  return {.problem = mcpLogins::describeRefusal(server.name, refusal)};
}

std::string mcpLogins::describeRefusal(std::string_view server, const McpRefusal& refusal) {
  const std::string_view code = text::isName(refusal.code, 64, "-._") ? std::string_view(refusal.code) : "";
  if (refusal.kind == McpRefusal::Kind::renewal) {
    std::string detail =
        refusal.status == 0 || refusal.status == 400 ? "" : fmt::format("HTTP {}", refusal.status);
    if (!code.empty()) detail.append(detail.empty() ? "" : ", ").append(code);
    return "The sign-in server refused to renew the saved login" +
           (detail.empty() ? "" : " (" + detail + ")");
  }
  std::string detail(code);
  const std::string words = text::collapseToOneLine(refusal.description, 240);
  if (!words.empty()) detail += fmt::format("{}\"{}\"", detail.empty() ? "" : ": ", words);
  return fmt::format("{} refused the saved login{}", text::collapseToOneLine(server, 160),
                     detail.empty() ? "" : " (" + detail + ")");
}

}  // namespace tarv
