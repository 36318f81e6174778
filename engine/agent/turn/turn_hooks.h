// The user's hooks at the turns of a turn: its prompt, its requests, its end.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv::turn {

struct PromptWord {
  std::string context;  // for the model; may be empty
  std::string refusal;  // the prompt goes nowhere: why, for the user; may be empty
};
// Hooks may change what the user has said.
PromptWord askPromptHooks(const TurnHost& host, UserInput& prompt, const CancelToken& cancel);

void tellRequestHooks(const TurnState& turn);
void tellReplyHooks(const TurnState& turn, const ModelCallRecord& call);

// What the model is told when hooks want more work before the turn ends.
std::optional<std::string> askStopHooks(const TurnState& turn, std::string_view answer, unsigned asked);
// Of a turn that did not complete.
void tellEndHooks(const TurnState& turn, const Ending& ending);

// Errors: CompactionBlockedByHook; the user knows why. The answer is what hooks add for the summary.
Result<std::string> askCompactionHooks(const TurnState& turn);
void tellCompactionHooks(const TurnState& turn, const CompactedSummary& summary);

}  // namespace tarv::turn
