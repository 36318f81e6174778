// The way into the turn loop.
#pragma once

#include "engine/agent/turn/turn.h"

namespace tarv {

struct TurnHost;

namespace turn {

// Runs one turn to its end. Never leaves tool calls open at the host, and calls `turnFinished` exactly once.
TurnResult startTurn(TurnHost& host, const TurnOptions& options, TurnRequest request);

}  // namespace turn
}  // namespace tarv
