// What the permission mode alone says of a call that no rule and no grant settles.
#pragma once

#include <optional>
#include <string_view>

#include "engine/config/values/permission_types.h"
#include "engine/permissions/call_subject.h"
#include "engine/permissions/decision.h"

namespace tarv::permissions {

// Nothing: a person has to decide. `writable` are the folders in which files change unasked.
std::optional<PermissionDecision> judgeByMode(const ToolDef& tool, const CallSubject& subject,
                                              std::span<const std::string> writable, PermissionMode mode);

}  // namespace tarv::permissions
