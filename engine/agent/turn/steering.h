// What the user, a parent agent or a subagent says while a turn runs.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv::turn {

// Asks the host for it.
Result<TakenSteering> takeSteering(const TurnState& turn, SteeringBoundary boundary);

// Puts the texts into the conversation, and the cut-off answer before them, if any. What was taken at a
// cancel withdraws it.
void addSteering(TurnState& turn, TakenSteering taken, const std::string& partialAnswer = {});

}  // namespace tarv::turn
