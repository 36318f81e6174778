// A piece of work as the record of a subagent holds it.
#pragma once

#include <optional>
#include <string>

#include "engine/agent/subagents/host.h"
#include "engine/sessions/children.h"

namespace tarv::subagents {

// What the parent's log keeps of a profile.
sessions::StartedWith startedWith(const Profile& profile);

void beginWork(sessions::SessionTreeNode& node, std::string text, const digest::Bytes32& fingerprint,
               PermissionMode mode);
void endWork(sessions::SessionTreeNode& node, const SubagentTurn& turn,
             std::optional<sessions::CloseCause> cause);

}  // namespace tarv::subagents
