// The request of a step: the conversation as it stands, with the run's tools and options.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv {

// What earlier answers and failures ask of the next request.
struct RequestTuning {
  bool withoutFast = false;
  bool withoutEffortChange = false;
  bool languageRetry = false;                // the last answer came in another language
  bool lowEffort = false;                    // after an answer that was cut while thinking
  std::optional<std::uint32_t> outputLimit;  // raised after a cut answer
  std::string_view instruction;              // on what became of an answer that broke off
  bool continuesText = false;                // the answer goes on where the last one was cut
};

namespace model {

// Error: UltrafastUnavailable.
Result<ModelCallRequest> assembleRequest(const TurnState& turn, const RequestTuning& tuning);

// Its connection says that the model can't call tools: a request that offers some would be refused.
bool onlyTalks(const TurnState& turn);
// It can't see, but another model looks at images for it when it calls the tool `vision`.
bool seesByTool(const TurnState& turn);

}  // namespace model
}  // namespace tarv
