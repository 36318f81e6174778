// tarv session: one saved session.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

// LATER: only "session fork" is there; reading, resuming and recovering one are not.
Result<int> runSession(const CommandCall& call);

}  // namespace tarv
