// Notices a turn that goes on failing in the same way, tells the model, and at last ends the turn.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "engine/agent/calls/planned_call.h"

namespace tarv {

// Lives as long as its turn.
class LoopGuards {
 public:
  // Why the turn must end.
  struct Stop {
    std::string reason;   // "repeated_malformed_tool_arguments"
    std::string message;  // for the user
  };

  void beginRound(std::span<const PlannedCall> calls);
  // After each call. May add to what the model reads of it.
  void note(const PlannedCall& call, const CallOutcome& outcome, ToolResult& result);
  std::optional<Stop> endRound();

 private:
  void noteSame(const PlannedCall& planned, ToolResult& result);

  bool allUnreadable_ = false;
  unsigned unreadableInARow_ = 0;
  bool progress_ = false;  // a file has changed, or the web was searched

  // How often each came, by hash: a call and its result.
  std::unordered_map<std::size_t, unsigned> seen_;
  bool news_ = false;   // this round has brought a result that the model did not have
  unsigned stale_ = 0;  // rounds in a row without one
  bool waits_ = false;  // a command took its time in them: it may be waiting for something

  using Rounds = std::map<std::string, unsigned>;  // in a row
  Rounds refused_, refusedBefore_;                 // answers to shell requests
  Rounds failed_, failedBefore_;                   // shell calls with their outputs
  std::map<std::pair<std::string, std::string>, int> tries_;  // that have failed: tool and arguments
};

}  // namespace tarv
