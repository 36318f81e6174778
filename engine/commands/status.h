// `tarv status`: what a run would use now. Asks nobody over the network.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runStatus(const CommandCall& call);

}  // namespace tarv
