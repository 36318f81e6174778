// What a running turn knows. Its phases read all of it; who writes a part stands beside it.
#pragma once

#include "engine/agent/turn.h"
#include "engine/agent/turn_host.h"

namespace tarv {

struct TurnState {
  TurnHost& host;
  const TurnOptions& options;
  const std::uint64_t id;
  const CancelToken cancel;

  // The conversation as the model reads it: past turns, the prompt, then what each step and each text of the
  // user added. Grows only; a request shares its messages.
  Conversation messages;
  // The same turn as the session keeps it.
  RecoveryCheckpoint record;

  std::optional<Credential> credential;  // model_call.cpp renews it
  TokenUsage usage;                      // of all model calls so far
  std::uint64_t steps = 0;               // that had an answer of the model
};

// Why a turn ends, and with what. Whoever decides it returns one of these; finishTurn alone carries it out.
struct Ending {
  std::string reason;  // a word for traces and callers
  TurnEnd end = TurnEnd::completed;
  std::string answer = {};
  Shared<ProviderReplay> replay = {};
  std::string message = {};  // for the user
  std::optional<StopReason> stop = {};
  std::optional<Error> error = {};

  static Ending failed(Error error) {
    return {.reason = std::string(errorName(error)), .end = TurnEnd::failed, .error = error};
  }
};

namespace turn {

// Records the turn, tells the host, and gives the result.
TurnResult finishTurn(TurnState& state, Ending ending);

}  // namespace turn
}  // namespace tarv
