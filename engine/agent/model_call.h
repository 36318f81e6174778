// One model call of a turn, shown to the user while the answer comes.
#pragma once

#include "engine/agent/turn_state.h"

namespace tarv::turn {

ModelCallOutcome callModel(TurnState& state, ModelCallRequest request);

}  // namespace tarv::turn
