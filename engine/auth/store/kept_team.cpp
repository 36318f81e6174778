/*
 * Writes, reads back and deletes a small JSON file with a team's id and slug. Names pass
 * isTeamName() on the way in and again on the way out, so a file changed by hand yields only what
 * keep() could have written. Failures are traced and go no further: a caller of read() sees just
 * that no team is kept.
 */
#include "engine/auth/store/kept_team.h"

#include "engine/base/json/json_document.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::keptTeam {
namespace {

constexpr std::string_view fileName = "quorvel-team.json";

// False for a value that is no team's name.
bool readName(json::Field field, std::optional<std::string>& name) {
  // An absent name passes, but a bad one fails the whole file, even when the other name is good.
  if (!field.given()) return true;
  if (!isTeamName(field.text().value_or(""))) return false;
  name = *field.text();
  return true;
}

// Lets keep() drop a bad name and go on with the other: id "team_1" with slug "my team" is saved
// as the id alone.
std::optional<std::string> usable(const std::optional<std::string>& name) {
  return name && isTeamName(*name) ? name : std::nullopt;
}

}  // namespace

bool isTeamName(std::string_view text) {
  return text::isName(text, 128);
}

void keep(const auth::LockedStore& store, const SavedLogin& login) {
  const KeptTeam team{usable(login.teamId), usable(login.teamSlug)};
  // Otherwise the team of an earlier login would stay in the file and be taken for this one's.
  if (!team.id && !team.slug) return remove(store);
  std::string text;
  json::JsonWriter(text).beginObject().member("team_id", team.id).member("team_slug", team.slug).endObject();
  if (const auto written = auth::writeCredentialFile(store.home(), fileName, std::move(text += '\n'));
      !written)
    log::trace("auth", "team not kept err={}", errorName(written.error()));
}

void remove(const auth::LockedStore& store) {
  if (const auto removed = auth::deleteCredentialFile(store.home(), fileName); !removed)
    log::trace("auth", "kept team not removed err={}", errorName(removed.error()));
}

std::optional<KeptTeam> read() {
  const auto home = auth::openHome(HomeDir::Access::read);
  if (!home || !*home) return {};
  const auto text = auth::readCredentialFile(home->folder, fileName, 1024);
  if (!text || !*text) return {};
  json::Document document;
  const auto root = document.parse((*text)->view());
  KeptTeam team;
  const bool valid = root && readName((*root)["team_id"], team.id) &&
                     readName((*root)["team_slug"], team.slug) && (team.id || team.slug);
  if (!valid) log::trace("auth", "the kept team can't be read");
  return valid ? std::optional(team) : std::nullopt;
}

}  // namespace tarv::keptTeam
