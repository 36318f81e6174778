// tarv mod: installs mods, and says what there is.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runMod(const CommandCall& call);

}  // namespace tarv
