// One turn of the agent: what it is asked, how it may work, how it ended.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/base/call_control.h"
#include "engine/base/credential.h"
#include "engine/conversation/frame.h"
#include "engine/conversation/recovery.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"
#include "engine/providers/backend.h"

namespace tarv {

class CacheWarmer;
struct ProviderMemory;

// What the run's settings say; the same for all its turns unless the user changes one. Lent to the turn.
struct TurnOptions {
  ProviderBackend* provider = nullptr;
  ModelRef model;
  std::optional<Credential> credential;

  ReasoningEffort effort;
  bool fast = false;
  bool ultrafast = false;
  std::vector<std::string> providerOrder;  // gateway
  bool providerStrict = false;

  std::vector<std::string> instructions;  // system texts, the most lasting first
  std::uint64_t maxSteps = 0;             // model answers of one turn; 0: no limit
  std::uint64_t maxToolResultBytes = 32768;
  std::uint8_t autoCompactPercent = 65;
  std::optional<std::uint64_t> retryBudgetMs;  // for all tries of one model call; absent: as long as it takes
  bool languageControl = true;                 // answers keep to the language of the prompt
  std::string sessionId;
  bool subagent = false;
};

// What a user does about a turn that waits for them. Any thread may set it.
class TurnSignals {
 public:
  void continueNow() { continue_ = true; }
  void signInClosed() { signInClosed_ = true; }

  bool takeContinue() { return continue_.exchange(false); }
  bool takeSignInClosed() { return signInClosed_.exchange(false); }

 private:
  std::atomic<bool> continue_ = false;
  std::atomic<bool> signInClosed_ = false;
};

struct TurnRequest {
  std::uint64_t id = 1;  // of the turn, in this process
  UserInput prompt;
  std::span<const ConversationFrame> history;  // lent
  CancelToken cancel;
  TurnSignals* signals = nullptr;    // null: nobody is there, and a turn that needs somebody ends
  ProviderMemory* memory = nullptr;  // of the session, where turns follow each other in one process
  CacheWarmer* warmer = nullptr;     // likewise

  // Goes on with the last turn of the history, which a crash or a closed window cut off. The prompt is empty.
  bool resume = false;
  // What the client's own journal knows of that turn: an answer that nobody has seen, a call that may have
  // run.
  const RecoveryCheckpoint* interrupted = nullptr;
  std::optional<RetryStatusSnapshot> retries;  // of the model call that was open then
  std::uint8_t crashes = 0;                    // that this turn has caused; the third is its last
  bool restarted = false;                      // tarv has stopped since the session's last turn
};

struct TurnResult {
  TurnEnd end = TurnEnd::completed;
  std::string reason;  // "assistant", "step_limit", "interrupted" …
  std::string answer;  // the final one; may be empty
  // What ended the turn, where it was no answer: a sentence that says what to do next. The host has shown it.
  std::string message;
  std::optional<Error> error;
  TokenUsage usage;
  std::uint64_t steps = 0;  // that had an answer of the model
};

}  // namespace tarv
