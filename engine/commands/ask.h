// tarv ask: one request without an interactive session.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runAsk(const CommandCall& call);

}  // namespace tarv
