// `tarv workspace`: the folders that belong to this one besides its own.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runWorkspace(const CommandCall& call);

}  // namespace tarv
