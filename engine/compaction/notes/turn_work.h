// A turn on its way into the notes: numbered, its calls paired with their results, its work written out.
#pragma once

#include "engine/compaction/notes/turn_input.h"
#include "engine/compaction/state.h"

namespace tarv::compaction {

struct CallWork {
  std::uint64_t number = 0;
  const TurnPart* call = nullptr;  // null: only the result is known
  const TurnPart* result = nullptr;

  const std::string& toolName() const { return call ? call->toolName : result->toolName; }
};

struct TurnWork {
  const TurnInput* input = nullptr;
  std::uint64_t number = 0;                // 0: the turn in progress
  std::vector<std::uint64_t> partNumbers;  // of each part that is a call or a result
  std::vector<CallWork> calls;
  std::uint64_t firstTool = 0;
  std::uint64_t lastTool = 0;
  std::vector<std::string> users;     // the user's messages; of the turn in progress only the added ones
  const TurnPart* final = nullptr;    // the reply that ended it
  std::optional<OpenTurn> continues;  // its earlier part, which the last compaction took
  std::string body;                   // what happened between the prompt and the end
  bool worked = false;                // the assistant did more than reply
};

// Numbers go on from the earlier state, whose open turn is the first of these. `lastRuns`: the last one is in
// progress.
std::vector<TurnWork> workOn(std::span<const TurnInput> turns, const State& earlier, bool lastRuns);

}  // namespace tarv::compaction
