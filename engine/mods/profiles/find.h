// Finds profiles by name: the user's own first, then those of mods, then the project's. So no project can
// replace what the user or a mod of his defines.
#pragma once

#include "engine/mods/profiles/profile.h"

namespace tarv::profiles {

struct Sources {
  std::optional<std::string> homeFolder;  // of the user's profiles
  std::optional<std::string> modsFolder;  // of the installed mods, when they are on
  std::optional<std::string> project;
};
Sources sourcesOf(const std::optional<std::string>& userHome, const std::optional<std::string>& workspace);

// "main" is always tarv itself. ProfileNotFound names the profiles that there are.
Loaded<Profile> load(const Sources& sources, std::string_view name);

// One of a certain mod, whatever else has its name.
Loaded<std::optional<Profile>> loadFromMod(const std::string& modsFolder, std::string_view mod,
                                           std::string_view name);

// All that load() finds, with the built-in ones; those that can't be used are left out.
std::vector<Profile> list(const Sources& sources);

}  // namespace tarv::profiles
