// tarv hook: the hooks of this folder, and which of them may run.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runHook(const CommandCall& call);

}  // namespace tarv
