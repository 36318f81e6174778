// The request of a step: the conversation as it stands, with the run's tools and options.
#pragma once

#include "engine/agent/turn_state.h"

namespace tarv::turn {

ModelCallRequest assembleRequest(const TurnState& state);

}  // namespace tarv::turn
