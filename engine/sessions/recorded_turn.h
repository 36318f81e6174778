// What of the open turn stands in the log already: each piece is written once, and a turn that was changed
// since is noticed.
#pragma once

#include "engine/sessions/turn_items.h"

namespace tarv::sessions {

// Steps whose calls all have results. The one after them is running.
std::size_t finishedSteps(const TurnRecord& turn);

class RecordedTurn {
 public:
  // The records of what is new in the turn, in the order in which it happened.
  items::Records takeNew(const UserInput& user, const TurnRecord& turn);
  // The same for one result of the running step whose other calls have yet to end. The first brings all calls
  // of the step along.
  items::Records takeResult(const ToolResult& result);

  // Whether the turn still begins with what was recorded.
  bool fits(const UserInput& user, const TurnRecord& turn) const;
  // The same for the step of which single results were recorded. An interrupted turn has lost the calls that
  // had no result by then; the log still has them, and readers know what that means.
  bool runningStepFits(const TurnRecord& turn, const InterruptedTurn* end = nullptr) const;
  bool holdsCall(const std::optional<ToolCall>& call) const;

  std::size_t steps() const { return steps_.size(); }
  std::size_t resultsOfRunningStep() const { return earlyResults_; }

 private:
  items::Records recordsOf(const ModelStep& step) const;

  // Check values of the pieces.
  std::optional<std::uint32_t> beginning_;
  std::vector<std::uint32_t> steps_;
  std::vector<std::uint32_t> steering_;
  std::vector<std::uint32_t> notes_;
  std::vector<std::uint32_t> calls_;
  std::vector<std::string> running_;  // ids of calls that were told to run

  Shared<ModelStep> runningStep_;     // as it began; only when it has several calls
  std::vector<std::uint32_t> early_;  // of its records that were written with single results
  std::size_t earlyResults_ = 0;
};

}  // namespace tarv::sessions
