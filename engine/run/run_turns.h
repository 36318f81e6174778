// The turns that answer one prompt.
#pragma once

#include "engine/agent/model/provider_memory.h"
#include "engine/agent/subagents/runtime.h"
#include "engine/agent/turn/turn_facts.h"
#include "engine/agent/turn/turn_view.h"
#include "engine/run/run_tools.h"

namespace tarv {

// What the turns of one conversation work with. All lent.
struct PromptRun {
  RunBase& base;
  RunTools& tools;
  TurnView& view;
  sessions::Session* session = nullptr;     // null: nothing is saved
  std::vector<ConversationFrame>& history;  // grows with every turn
  ProviderMemory& memory;                   // of the session
  CacheWarmer* warmer = nullptr;            // likewise; null: the session ends with its turn
  CancelToken cancel;

  std::optional<std::string_view> system;     // in place of the built-in prompt
  std::string_view sessionInstructions = {};  // of the session; may be empty, as those of the client
  std::string_view clientInstructions = {};
  bool interactive = false;  // somebody can answer questions
  bool subagent = false;
  // What the user says while a turn runs. Empty: nobody can.
  std::function<Result<TakenSteering>(SteeringBoundary)> takeSteering;
  RunObserver* observer = nullptr;  // null: nobody watches
};

// One turn, which then stands in the history.
TurnResult runTurn(const PromptRun& run, TurnFacts& facts, TurnRequest request);

// Sums the conversation up while no turn runs. Errors: those of turn::compactSession.
Result<TokenUsage> compactNow(const PromptRun& run);

// One turn answers the prompt. More follow only where subagents or monitors have something to say after it:
// the run ends when none of them works any more. `first` says how the first one begins: its prompt is ready,
// and what else is not set is set here.
TurnResult answerPrompt(const PromptRun& run, AgentRuntime& runtime, TurnRequest first);

}  // namespace tarv
