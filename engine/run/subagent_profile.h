// The profile of a subagent, which it keeps for its whole life: its parent's log says what it was started
// with.
#pragma once

#include "engine/mods/profiles/profile.h"
#include "engine/sessions/children.h"

namespace tarv::subagentRun {

// Of one that was made in an earlier run. Its tools, servers and mode stay as they were; its prompt is read
// again, and missing when nobody has it any more. Without a record the profile is loaded anew: only that can
// fail.
profiles::Loaded<Profile> restoreProfile(const std::string& name,
                                         const std::optional<sessions::StartedWith>& startedWith,
                                         const std::optional<std::string>& userHome,
                                         const std::string& workspace);

}  // namespace tarv::subagentRun
