// The turn loop: asks the model, runs the tools that it calls, and asks again until there is an answer.
#pragma once

#include "engine/agent/tool_round.h"
#include "engine/agent/turn_state.h"

namespace tarv {

class TurnDriver {
 public:
  explicit TurnDriver(TurnState& state);

  // Goes from the prompt to whatever ends the turn. The caller finishes it.
  Ending run();

 private:
  Result<std::optional<Ending>> runStep();
  Result<ModelReply> askModel();
  Result<std::optional<Ending>> runTools(ModelReply reply);

  TurnState& state_;
  ToolRunner tools_;
};

}  // namespace tarv
