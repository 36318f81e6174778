// Notices a turn that goes on failing in the same way, tells the model, and at last ends the turn.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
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
  void noteSame(const ToolCall& call, ToolResult& result);

  bool allUnreadable_ = false;
  unsigned unreadableInARow_ = 0;
  bool progress_ = false;  // a file has changed, or the web was searched
  bool refusedAgain_ = false;
  std::set<std::string> refused_, refusedBefore_;          // answers to shell requests
  std::map<std::string, unsigned> failed_, failedBefore_;  // shell calls with their outputs; rounds in a row
  std::map<std::pair<std::string, std::string>, int> tries_;  // that have failed: tool and arguments
  std::map<std::size_t, unsigned> same_,
      sameBefore_;  // other calls with their results, by hash; rounds in a row
};

}  // namespace tarv
