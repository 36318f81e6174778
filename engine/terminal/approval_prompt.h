// Asks the person at the terminal whether an action may run.
#pragma once

#include <string_view>

#include "engine/base/cancel.h"
#include "engine/base/system/output.h"

namespace tarv::terminal {

// Only "y" agrees. PermissionPromptUnavailable when standard input is no terminal; Cancelled, TerminalHungUp.
Result<bool> askApproval(output::Sink& screen, std::string_view action, const CancelToken& cancel);

}  // namespace tarv::terminal
