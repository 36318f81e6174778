// tarv session: one saved session.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runSession(const CommandCall& call);

}  // namespace tarv
