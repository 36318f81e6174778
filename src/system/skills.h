// The user's skills: folders with a SKILL.md in the home folder's `skills`.
#pragma once

#include "native/std.h"
#include "src/text/outcome.h"

namespace tarv {

struct InstalledSkill {
  std::string name, description, path;
  bool operator==(const InstalledSkill&) const = default;
};

namespace user_skills {

std::vector<InstalledSkill> list_skills();  // by name
// All that the agent has in this folder: the project's first, then those of mods and of the user.
std::vector<InstalledSkill> skills_in(const std::string& folder);
// Puts the skills that come with Tarv there, below `assets`, and new versions of them. A folder of the user's
// own stays.
void install_builtin(const std::string& assets);
// Copies a folder there; answers the skill's name.
Outcome<std::string> import_skill_folder(std::string_view source);

// The value behind "key:" on one of the first 30 lines.
std::optional<std::string> front_matter_field(std::string_view text, std::string_view key);

}  // namespace user_skills

// What the user removes goes to the home folder's `trash`, which nobody empties.
Outcome<> move_to_trash(std::string_view path);

}  // namespace tarv
