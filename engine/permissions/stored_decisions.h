// Decisions that stay with a session and hold again when it is resumed: each about one exact action.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/conversation/permission.h"
#include "engine/permissions/call_subject.h"

namespace tarv::permissions {

// What no other action has.
struct ActionIdentity {
  StoredPermission::Kind kind = StoredPermission::Kind::command;
  std::string canonical;
};

// The texts, in a form that tells "ab", "c" from "a", "bc". InvalidPermissionIdentity: too long to be stored.
Result<std::string> stateIdentity(std::span<const std::string_view> texts);

// Nothing for what can't be granted beyond this call, or means something else in the next run. Not for file
// changes: the same change is never made twice.
std::optional<ActionIdentity> identityOf(const ToolCall& call, const CallSubject& subject,
                                         std::string_view workspace);

const StoredPermission* findDecision(const PermissionState& state, const ActionIdentity& action);
// `display` is for the user. False: the action is there already, or the state is full.
bool addAllowed(PermissionState& state, const ActionIdentity& action, std::string_view display);

}  // namespace tarv::permissions
