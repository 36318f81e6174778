/*
 * Closes a turn, however it ended. finishTurn shows the failure message, commits the frame that
 * frameOf builds, closes the display and returns the result, in that order. Building the frame
 * moves the prompt and the steps out of the record, so the record is of no use after the commit.
 */
#include "engine/agent/turn_state.h"
#include "engine/base/clock.h"
#include "engine/base/trace.h"

namespace tarv::turn {
namespace {

ConversationFrame frameOf(TurnState& state, const Ending& ending) {
  RecoveryCheckpoint& record = state.record;
  if (ending.end == TurnEnd::completed && !ending.error) {
    return AnsweredTurn{.user = std::move(record.user),
                        .assistant = ending.answer,
                        .turn = std::move(record.turn),
                        .replay = ending.replay};
  }
  InterruptedTurn frame{.user = std::move(record.user), .failed = ending.end == TurnEnd::failed};
  if (!ending.answer.empty()) frame.assistant = ending.answer;
  frame.turn = std::move(record.turn);
  return frame;
}

}  // namespace

TurnResult finishTurn(TurnState& state, Ending ending) {
  log::event({.turn = state.id, .step = state.steps}, "agent", "prompt_finish", "reason={}", ending.reason);
  const TurnHost& host = state.host;
  if (!ending.message.empty() && host.assistantOutput)
    host.assistantOutput({.kind = AssistantOutput::Kind::turnFailure, .text = ending.message});

  // A turn that could not be kept has failed, whatever the model said.
  if (host.commitTurn) {
    // The frame is built before the commit can fail, so it tells the ending as it was until then.
    // A failed commit turns a completed turn into a failed one, but an error that was there before
    // is kept.
    if (const auto kept = host.commitTurn(frameOf(state, ending)); !kept && !ending.error) {
      ending.error = kept.error();
      ending.end = TurnEnd::failed;
    }
  }
  if (host.assistantOutput) host.assistantOutput({.kind = AssistantOutput::Kind::answerBreak});
  if (host.turnFinished) {
    const auto closed = host.turnFinished(state.id, ending.end, ending.stop);
    if (!closed && !ending.error) ending.error = closed.error();
  }
  return {.end = ending.end,
          .reason = std::move(ending.reason),
          .answer = std::move(ending.answer),
          .message = std::move(ending.message),
          .error = ending.error,
          .usage = state.usage,
          .steps = state.steps};
}

}  // namespace tarv::turn
