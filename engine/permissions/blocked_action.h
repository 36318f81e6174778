// What a run without anybody to ask tells its user when it meets an action that needs a person's word.
#pragma once

#include <string>
#include <string_view>

#include "engine/config/values/permission_types.h"
#include "engine/permissions/decision.h"

namespace tarv::permissions {

// Three lines; `action` is the call's title. Such a run ends with NonInteractivePermissionRequired.
std::string blockedActionReport(const PermissionDecision& decision, PermissionMode mode,
                                std::string_view action);

// What the user reads of an action that was held while the run went on.
std::string heldActionNotice(std::optional<ReviewFailure> failure, std::string_view action);

}  // namespace tarv::permissions
