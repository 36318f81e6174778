// The state after a batch of turns: what was known before, the turns, and the notes on them.
#pragma once

#include "engine/compaction/notes/batch.h"

namespace tarv::compaction {

// `lastPart` is the part record of the turn in progress; 0: none. Calls of `capabilityTool` count for the
// skill or tool that they reach. Error: InvalidCheckpoint, when the parts don't fit together.
Result<State> makeState(const Batch& batch, Notes notes, std::uint64_t lastPart,
                        std::string_view capabilityTool);

}  // namespace tarv::compaction
