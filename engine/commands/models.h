// `tarv models`: what the chosen provider offers.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runModels(const CommandCall& call);

}  // namespace tarv
