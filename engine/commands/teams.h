// `tarv teams`: which team model requests are billed to.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runTeams(const CommandCall& call);

}  // namespace tarv
