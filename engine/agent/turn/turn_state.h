// What a running turn knows. Its phases read all of it; who writes a part stands beside it.
#pragma once

#include "engine/agent/context/context_updates.h"
#include "engine/agent/turn/turn.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/script.h"
#include "engine/sessions/history_slice.h"

namespace tarv {

struct TurnState {
  TurnHost& host;
  const TurnOptions& options;
  const std::uint64_t id;
  CancelToken cancel;  // steering.cpp puts a new one here when the user interrupts only to say something
  TurnSignals* const signals;
  ProviderMemory& memory;
  CacheWarmer* const warmer = nullptr;

  // Set when the turn starts.
  ModelCapabilities capabilities;  // of the model
  // Asked for in the session's first request, where the model is told of later changes in the conversation.
  std::optional<ReasoningEffort> firstEffort;
  std::optional<text::Script> language;             // in which the answer must be written
  bool greeting = false;                            // the prompt asks for nothing
  const RecoveryCheckpoint* interrupted = nullptr;  // TurnRequest::interrupted, until the first request
  std::optional<RetryStatusSnapshot> openRetries;   // of a model call from before a restart
  std::uint64_t inputLimit = 0;                     // tokens of all requests together; 0: none
  std::vector<ModelMessage> instructions;
  ContextUpdates context;

  std::optional<Credential> credential;  // model_caller.cpp renews it
  // The conversation as the model reads it: past turns, the prompt, then what each step and each text of the
  // user added. Grows only, but for compactions; the requests share its messages.
  Conversation messages;
  std::vector<std::string> told;  // by the engine since the last answer: tellModel
  // The same turn as the session keeps it.
  RecoveryCheckpoint record;
  // The turns before it, lent, and what of its own beginning a compaction has taken: compactor.cpp.
  std::span<const ConversationFrame> history;
  sessions::HistoryPosition compacted;
  std::optional<ToolCall> openCall;  // that a cancel cut off

  std::int64_t startedAtMs = 0;
  std::uint64_t thinkingMs = 0;
  TokenUsage usage;                   // of all model calls so far
  std::uint64_t estimatedOutput = 0;  // tokens of those that the provider gave no count for
  std::uint64_t steps = 0;            // that had an answer of the model

  // Else the session is summed up between two turns.
  bool runs() const { return record.turnId != 0; }
  bool stepLeft() const { return options.maxSteps == 0 || steps + 1 < options.maxSteps; }
  log::EventContext trace() const { return {.turn = id, .step = steps + 1}; }
};

// Why a turn ends, and with what. Whoever decides it returns one of these; finishTurn alone carries it out.
struct Ending {
  std::string reason;  // a word for traces and callers
  TurnEnd end = TurnEnd::completed;
  std::string answer = {};   // of a turn that did not complete: as far as it came
  std::string carried = {};  // the text of cut answers that this one goes on from
  Shared<ProviderReplay> replay = {};
  std::string message = {};  // for the user
  std::optional<StopReason> stop = {};
  std::optional<Error> error = {};
  int status = 0;  // of the provider's refusal that ended the turn

  static Ending failed(std::string reason, std::string message, std::optional<Error> error = {}) {
    return {
        .reason = std::move(reason), .end = TurnEnd::failed, .message = std::move(message), .error = error};
  }
};

namespace turn {

// An answer of the model after which the turn goes on: the model and the session keep it.
void keepAnswer(TurnState& turn, ModelStep step);
// A note on the surroundings, which the session keeps: written into the message that the model reads last.
void addNote(TurnState& turn, ContextNote note);
// Tells the model when its surroundings read otherwise than it knows.
Result<> noteContextChange(TurnState& turn);
// A text of the engine's own for the model; the session has no use for it.
void tellModel(TurnState& turn, std::string text);

// Shows an answer that did not stream in.
void showAnswer(const TurnState& turn, std::string_view text);
// Shows a line of the engine's own.
void sayOperational(const TurnState& turn, std::string_view line);
// Closes what was shown of an answer.
void breakAnswer(const TurnState& turn);

// Records the turn, tells the host, and gives the result.
TurnResult finishTurn(TurnState& turn, Ending ending);

}  // namespace turn
}  // namespace tarv
