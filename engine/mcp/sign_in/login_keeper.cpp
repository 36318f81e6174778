/*
 * Hands out the saved login of a remote MCP server and replaces it when it is due or refused.
 * authorization() serves a request before it is sent, and renew() after a refusal; both go through
 * find() and renewLogin(). Logins live on disk, where each write names the access token it expects
 * to replace, so that a newer login from elsewhere isn't overwritten. A renewed login that can't
 * be written stays in unsaved_, under mutex_, and find() prefers it while the disk still holds the
 * old one. In Renewed, an error with a refusal is final; one without it may pass.
 */
#include "engine/mcp/sign_in/login_keeper.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/mcp/sign_in/challenge.h"
#include "engine/mcp/sign_in/sign_out.h"
#include "engine/mcp/sign_in/tokens.h"
#include "engine/net/http.h"

namespace tarv {

McpLoginKeeper::Found McpLoginKeeper::find(const McpLoginOwner& owner) {
  auto saved = mcpLogins::find(owner);
  if (!saved) log::trace("mcp", "login of {} not read: {}", owner.name, errorName(saved.error()));
  const std::lock_guard lock(mutex_);
  const auto unsaved = std::ranges::find(unsaved_, owner, &Unsaved::owner);
  if (unsaved == unsaved_.end()) return saved;
  // Only a successful read can show that the disk has changed: it finds no login, or another token
  // than the one noted. After a failed read the unsaved login is still used.
  const bool replaced = saved && !(*saved && (*saved)->accessToken == unsaved->onDisk);
  if (replaced) {  // the user has signed in or out since
    unsaved_.erase(unsaved);
    return saved;
  }
  McpLogin login = unsaved->login;
  // Each lookup tries the write again; if it fails, the entry stays for the next one.
  if (mcpLogins::replace(owner, unsaved->onDisk, login)) unsaved_.erase(unsaved);
  return login;
}

// Forgets what could not be saved: the caller has something newer.
SecretString McpLoginKeeper::tokenOnDisk(const McpLoginOwner& owner, const SecretString& known) {
  const std::lock_guard lock(mutex_);
  const auto unsaved = std::ranges::find(unsaved_, owner, &Unsaved::owner);
  if (unsaved == unsaved_.end()) return known;
  // With A on disk and B unsaved, a renewal of B to C must still name A as the token to replace,
  // or the write would look like a conflict.
  SecretString token = std::move(unsaved->onDisk);
  unsaved_.erase(unsaved);
  return token;
}

// Unless another tarv has a newer one by now.
void McpLoginKeeper::giveUp(const McpLoginOwner& owner, const McpLogin& login, const McpRefusal& refusal) {
  const auto removed = mcpLogins::replace(owner, tokenOnDisk(owner, login.accessToken), std::nullopt);
  if (!removed)
    log::trace("mcp", "refused login of {} not removed: {}", owner.name, errorName(removed.error()));
  // Noted when the login was removed and also when removing failed, but not when the disk held
  // another login, which this refusal doesn't concern.
  if (removed.value_or(true)) mcpLogins::noteDropped(owner, refusal);
}

McpLoginKeeper::Renewed McpLoginKeeper::keep(const McpLoginOwner& owner, const SecretString& before,
                                             McpLogin login) {
  SecretString onDisk = tokenOnDisk(owner, before);
  const auto saved = mcpLogins::replace(owner, onDisk, login);
  if (saved && *saved) return login;
  if (saved) {  // the user has signed in or out meanwhile
    // The new tokens have no place any more, so they are handed over for revoking, and the caller
    // gets the login that is there now, if there is one.
    mcpLogins::revokeLater(owner, login);
    auto other = find(owner);
    if (other && *other) return std::move(**other);
    return std::unexpected(std::nullopt);
  }
  log::trace("mcp", "renewed login of {} not saved: {}", owner.name, errorName(saved.error()));
  // Locked only here: tokenOnDisk() and find() take the same mutex, which can't be locked twice by
  // one thread.
  const std::lock_guard lock(mutex_);
  // Only the first failure in the life of this keeper leaves a notice.
  if (!std::exchange(failureTold_, true)) notice_ = mcpLogins::describeWriteError(saved.error());
  // Keeps the token that is still on disk, not the one just replaced in memory, for the next
  // attempt to write.
  unsaved_.push_back({owner, std::move(onDisk), login});
  return login;
}

// A login that is not the refused one any more. Without a refusal the renewal may succeed later.
McpLoginKeeper::Renewed McpLoginKeeper::renewLogin(const McpLoginOwner& owner, const SecretString& refused,
                                                   const CallControl& control) {
  constexpr auto longestRenewal = std::chrono::seconds(15);
  // With less than 15 seconds left nothing is started, as a renewal can't be dropped halfway
  // without losing the login.
  if (control.deadline && *control.deadline < std::chrono::steady_clock::now() + longestRenewal)
    return std::unexpected(std::nullopt);
  // Held until the return, so that the new login is saved before the next one who waits reads it.
  const auto lock = mcpLogins::lockRenewal(owner, control.cancel);
  auto found = find(owner);  // another tarv may have renewed it while this one waited
  if (!found || !*found) return std::unexpected(mcpLogins::findDropped(owner));
  McpLogin& login = **found;
  // Somebody else has renewed it by now; asking again would spend their refresh token for nothing.
  if (!(login.accessToken == refused)) return std::move(login);
  // An answer spends the token that is saved: from here on it is awaited and kept, whoever has given up.
  if (login.refreshToken.empty() || control.cancel.cancelled()) return std::unexpected(std::nullopt);
  auto tokens = mcp_oauth::requestTokens(
      login.tokenEndpoint, {.kind = oauth::TokenForm::Kind::refresh, .value = login.refreshToken},
      login.resource, login.client, {});
  if (!tokens) {
    const mcp_oauth::TokenFailure& failure = tokens.error();
    log::trace("mcp", "login of {} not renewed: status={} {}", owner.name, failure.status, failure.code);
    // The login is kept, since a failure that isn't final says nothing against the refresh token.
    if (!failure.final) return std::unexpected(std::nullopt);
    const McpRefusal refusal{McpRefusal::Kind::renewal, failure.status, failure.code, {}};
    giveUp(owner, login, refusal);
    return std::unexpected(refusal);
  }
  // Copied before take() changes the login: keep() needs the old token to find what it replaces.
  const SecretString before = login.accessToken;
  login.take(std::move(*tokens));
  return keep(owner, before, std::move(login));
}

std::optional<SecretString> McpLoginKeeper::authorization(const McpServerConfig& server,
                                                          const CallControl& control) {
  const McpLoginOwner owner = mcpLogins::ownerOf(server, workspace_);
  const auto found = find(owner);
  if (!found || !*found) return {};  // most servers want none, and who wants one says so
  const McpLogin& login = **found;
  // Without a refresh token even a login that is due is sent as it is; the server then decides.
  if (!login.isDue() || login.refreshToken.empty()) return net::bearer(login.accessToken);
  const Renewed renewed = renewLogin(owner, login.accessToken, control);
  if (renewed) return net::bearer(renewed->accessToken);
  // The sign-in server refused for good, so the request goes out without a login.
  if (renewed.error()) return {};
  return net::bearer(login.accessToken);  // it may still be good: the margin is long
}

McpAuthorizer::Renewal McpLoginKeeper::renew(const McpServerConfig& server, int status,
                                             std::string_view header, const SecretString& refused,
                                             const CallControl& control) {
  const McpLoginOwner owner = mcpLogins::ownerOf(server, workspace_);
  const mcp_oauth::BearerChallenge challenge = mcp_oauth::parseChallenge(header);
  auto found = find(owner);
  if (!found) return {.problem = mcpLogins::describeReadError(found.error())};
  if (!*found) {
    // If an earlier login was dropped, the user is told why; otherwise the problem stays empty.
    const auto dropped = mcpLogins::findDropped(owner);
    return {.problem = dropped ? mcpLogins::describeRefusal(server.name, *dropped) : ""};
  }
  McpLogin& login = **found;
  // The refused request carried an older token than the one found now, so that one is tried before
  // any renewal.
  if (!(net::bearer(login.accessToken) == refused)) return {.authorization = net::bearer(login.accessToken)};
  if (status == 403 || challenge.wantsMoreAccess()) {
    // A renewal is not tried here, since the token isn't what is wrong. The wanted scopes are
    // added to those noted before and saved with the login.
    mcp_oauth::addScopes(login.stepUp, challenge.scopes);
    if (const auto saved = mcpLogins::replace(owner, login.accessToken, login); !saved)
      log::trace("mcp", "wanted scopes of {} not noted: {}", server.name, errorName(saved.error()));
    return {.problem = text::collapseToOneLine(server.name, 160) + " asks for more access"};
  }
  const Renewed renewed = renewLogin(owner, login.accessToken, control);
  if (renewed) return {.authorization = net::bearer(renewed->accessToken)};
  if (renewed.error()) return {.problem = mcpLogins::describeRefusal(server.name, *renewed.error())};
  // No refusal, but a refresh token: too little time, a cancel or a passing failure. The login
  // stays, and passing tells the caller so.
  if (!login.refreshToken.empty()) {
    return {.problem = "its login couldn't be renewed: the sign-in server didn't answer; tarv tries again",
            .passing = true};
  }
  // Nothing is left to renew with, so the server's own refusal is final and the login is removed.
  const McpRefusal refusal{McpRefusal::Kind::login, status, challenge.error, challenge.description};
  giveUp(owner, login, refusal);
  return {.problem = mcpLogins::describeRefusal(server.name, refusal)};
}

std::string McpLoginKeeper::takeNotice() {
  const std::lock_guard lock(mutex_);
  // failureTold_ stays set, so taking the notice doesn't bring it back at the next failure.
  return std::exchange(notice_, {});
}

std::string mcpLogins::describeRefusal(std::string_view server, const McpRefusal& refusal) {
  // The code comes from the server and is shown only if it looks like a name of at most 64
  // characters.
  const std::string_view code = text::isName(refusal.code, 64, "-._") ? std::string_view(refusal.code) : "";
  if (refusal.kind == McpRefusal::Kind::renewal) {
    // Status 0 and 400 add nothing and are left out: 400 with invalid_grant gives
    // "(invalid_grant)", 401 with invalid_client gives "(HTTP 401, invalid_client)".
    std::string detail =
        refusal.status == 0 || refusal.status == 400 ? "" : fmt::format("HTTP {}", refusal.status);
    if (!code.empty()) detail.append(detail.empty() ? "" : ", ").append(code);
    return "The sign-in server refused to renew the saved login" +
           (detail.empty() ? "" : " (" + detail + ")");
  }
  std::string detail(code);
  const std::string words = text::collapseToOneLine(refusal.description, 240);
  // Code and words together read as (invalid_token: "expired"); either may stand alone, and
  // without both the brackets go too.
  if (!words.empty()) detail += fmt::format("{}\"{}\"", detail.empty() ? "" : ": ", words);
  return fmt::format("{} refused the saved login{}", text::collapseToOneLine(server, 160),
                     detail.empty() ? "" : " (" + detail + ")");
}

}  // namespace tarv
