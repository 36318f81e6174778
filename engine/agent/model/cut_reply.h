// An answer that reached the output limit: what of it can be used, and how the model is asked to go on.
#pragma once

#include <optional>
#include <string>

#include "engine/agent/model/model_call.h"
#include "engine/agent/model/request.h"

namespace tarv {

// Names stand in traces.
enum class CutAction : std::uint8_t {
  runCompleteCalls,
  askSmallerSteps,
  continueText,
  actNow,
  stop,
};

struct CutPlan {
  CutAction action = CutAction::stop;
  std::vector<ToolCall> completeCalls;  // to be run
  std::string notice;                   // for the user
  std::string prompt;                   // for the model
};

// Lives as long as its turn.
class CutRecovery {
 public:
  CutPlan plan(const TurnState& turn, const ModelReply& reply, const std::vector<BegunCall>& begunCalls);
  void replyWasWhole();

  // What the next requests have to change.
  void tune(RequestTuning& tuning) const;

 private:
  void raiseLimit(const TurnState& turn);

  unsigned inARow_ = 0;
  std::optional<std::uint32_t> raisedLimit_;
  bool lowEffort_ = false;
};

}  // namespace tarv
