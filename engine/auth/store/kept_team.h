// The gateway team of a sign-in that tarv had to drop, kept in quorvel-team.json: the next sign-in lands on
// it without asking.
#pragma once

#include <optional>
#include <string>

#include "engine/auth/store/saved_login.h"

namespace tarv {

struct KeptTeam {
  std::optional<std::string> id;
  std::optional<std::string> slug;
};

namespace keptTeam {

// 1 to 128 letters, digits, "_" and "-".
bool isTeamName(std::string_view text);

// Of a login without a usable team, the file goes. A failure is only traced.
void keep(const auth::LockedStore& store, const SavedLogin& login);
void remove(const auth::LockedStore& store);
// Nothing when there is none, or none that can be trusted.
std::optional<KeptTeam> read();

}  // namespace keptTeam

}  // namespace tarv
