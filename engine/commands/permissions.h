// tarv permissions: the mode and the rules that hold in this folder.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runPermissions(const CommandCall& call);

}  // namespace tarv
