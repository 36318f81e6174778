// `tarv config`: shows the settings and where they come from, and changes them.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runConfig(const CommandCall& call);

}  // namespace tarv
