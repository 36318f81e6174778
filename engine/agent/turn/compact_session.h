// "/compact": sums a conversation up while no turn runs.
#pragma once

#include "engine/agent/turn/turn.h"

namespace tarv {

struct TurnHost;

namespace turn {

// `request` tells the history, the cancel token and the memory. Errors: those of compaction::compact, and of
// saving the result; then all is as before.
Result<TokenUsage> compactSession(TurnHost& host, const TurnOptions& options, TurnRequest request);

}  // namespace turn
}  // namespace tarv
