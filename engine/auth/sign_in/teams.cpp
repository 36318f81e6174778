/*
 * Reads the account's teams page by page from the gateway and finds the one that was chosen
 * before. Each page is checked as a whole and then team by team: a page of the wrong shape fails
 * the call, while a team with an unusable id or slug is just left out. The cursor of one page
 * becomes the "until" of the next.
 */
#include "engine/auth/sign_in/teams.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/auth/oauth/request.h"
#include "engine/auth/store/addresses.h"
#include "engine/auth/store/kept_team.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/net/http.h"

namespace tarv::teams {
namespace {

// Bounds the number of requests, whatever cursors the server sends.
constexpr int mostPages = 10;

std::optional<GatewayTeam> readTeam(const json::Value& value) {
  GatewayTeam team{.id = std::string(json::textMember(value, "id")),
                   .slug = std::string(json::textMember(value, "slug")),
                   .name = std::string(json::textMember(value, "name"))};
  if (!keptTeam::isTeamName(team.id) || !keptTeam::isTeamName(team.slug)) return {};
  // A name that is empty, or that sanitizing would change, is replaced by the slug, which has
  // passed its check already.
  if (team.name.empty() || text::sanitized(team.name) != team.name) team.name = team.slug;
  const json::Value* limited = value.find("limited");
  const json::Value* saml = value.find("saml");
  const json::Value* enforced = saml ? saml->find("enforced") : nullptr;
  team.limited = limited && limited->boolean() == true;
  team.singleSignOn = enforced && enforced->boolean() == true;
  return team;
}

// Where the next page begins; 0 when there is none.
std::int64_t nextPage(const json::Value& page) {
  const json::Value* pagination = page.find("pagination");
  const json::Value* next = pagination ? pagination->find("next") : nullptr;
  const auto cursor = next ? next->real() : std::nullopt;
  // Below 9e15 a double still holds every whole number exactly, so the cast loses nothing but a
  // fraction. Zero can mean "none" because cursors under 1 are refused.
  return cursor && *cursor >= 1 && *cursor < 9e15 ? static_cast<std::int64_t>(*cursor) : 0;
}

// Makes sure that "teams" is an array, which list relies on when it dereferences it unchecked.
Result<json::Value> loadPage(const std::string& url, const SecretString& accessToken,
                             const CallControl& control) {
  const auto answer = TRY(oauth::exchange(
      {.url = url, .authorization = net::bearer(accessToken), .answerLimit = 4 << 20, .control = control}));
  if (!answer.ok()) return fail(Error::TeamRequestFailed);
  auto page = json::parseObject(answer.body.view());
  const json::Value* teams = page ? page->find("teams") : nullptr;
  if (!teams || !teams->array()) return fail(Error::InvalidTeamsResponse);
  return std::move(*page);
}

}  // namespace

Result<std::vector<GatewayTeam>> list(const std::string& issuer, const SecretString& accessToken,
                                      const CallControl& control) {
  // An issuer on this machine serves the teams itself; for others the fixed account address is
  // asked.
  const std::string url =
      (oauth::isLoopbackUrl(issuer, true) ? issuer : std::string(addresses::accountApi)) + "/v2/teams";
  std::vector<GatewayTeam> teams;
  std::int64_t cursor = 0;
  for (int pages = 0; pages < mostPages; ++pages) {
    const std::string pageUrl = cursor ? fmt::format("{}?until={}", url, cursor) : url;
    const json::Value page = TRY(loadPage(pageUrl, accessToken, control));
    for (const json::Value& element : *page.find("teams")->array()) {
      if (auto team = readTeam(element)) teams.push_back(std::move(*team));
    }
    const std::int64_t next = nextPage(page);
    // Cursors have to fall: after 500 a next of 400 is followed, but 400 again or 450 ends the
    // list, so a server that repeats itself causes no loop. Teams of the pages read so far are
    // returned.
    if (next == 0 || (cursor && next >= cursor)) return teams;
    cursor = next;
  }
  log::trace("auth", "only the first {} pages of teams were read", mostPages);
  return teams;
}

// The result points into `teams`, so it is valid only as long as that vector is left as it is.
const GatewayTeam* findKept(const std::vector<GatewayTeam>& teams) {
  if (teams.empty()) return nullptr;
  KeptTeam wanted;
  const auto login = savedLogin::peek();
  if (login && *login) wanted = {(*login)->teamId, (*login)->teamSlug};
  // The kept team counts only when the login names neither id nor slug.
  if (!wanted.id && !wanted.slug) wanted = keptTeam::read().value_or(KeptTeam());
  // The id is searched through the whole list before the slug is tried, so a slug match never wins
  // over an id match.
  for (const auto& [name, member] :
       {std::pair{&wanted.id, &GatewayTeam::id}, std::pair{&wanted.slug, &GatewayTeam::slug}}) {
    const auto found = *name ? std::ranges::find(teams, **name, member) : teams.end();
    if (found != teams.end()) return &*found;
  }
  return nullptr;
}

}  // namespace tarv::teams
