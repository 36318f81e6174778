// tarv acp: the agent for editors and the desktop, over standard input and output.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runAcp(const CommandCall& call);

}  // namespace tarv
