#include "engine/acp/serve/run_turn.h"

namespace tarv::acp {

// LATER: all of it.
std::expected<PromptOutcome, RpcError> runTurns(PromptContext&, ParsedPrompt) {
  return refuse(rpc::internalError, "Prompts can't run yet");
}

}  // namespace tarv::acp
