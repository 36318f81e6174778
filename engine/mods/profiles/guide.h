// What an agent is told of the profiles that it can start subagents in, and the user of one that he has
// chosen.
#pragma once

#include "engine/mods/profiles/profile.h"

namespace tarv::profiles {

// Empty when there are none but the built-in ones: a subagent then is what it would be anyway.
std::string guide(const std::vector<Profile>& profiles);

// A line for each key of its file that has no effect.
std::vector<std::string> notesOn(const Profile& profile);

}  // namespace tarv::profiles
