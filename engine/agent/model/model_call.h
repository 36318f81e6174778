// One model call of a turn, shown to the user while the answer comes.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv {

class CallStatus;

// A tool call that began to stream in; its arguments may be cut.
struct BegunCall {
  std::string id;
  std::string name;
};

// How a call went.
struct CallEnd {
  ModelCallOutcome outcome;
  CallFailureNote note;

  std::string text;                   // of the answer, as far as it came
  bool heldBack = false;              // the user has not seen it: it is in another language
  std::vector<BegunCall> begunCalls;  // in their order
  std::uint64_t thinkingMs = 0;
  std::uint64_t outputTokens = 0;  // estimated

  bool showed() const { return !text.empty() && !heldBack; }
};

namespace model {

// An answer in another script than the turn's language is not shown. `continues`: it goes on where the last
// one was cut.
CallEnd callModel(TurnState& turn, ModelCallRequest request, CallStatus& status, bool continues);

// What the session keeps of a call.
ModelCallRecord recordOf(const TurnState& turn, const CallEnd& end, std::int64_t startedAt);

// Tells the client that a call which had begun will never run.
void closeCall(const TurnState& turn, const BegunCall& call, ToolOutcome outcome, std::string why);

}  // namespace model
}  // namespace tarv
