/*
 * Closes a turn: turns its state and its Ending into the frame that is committed and the
 * TurnResult that the caller gets. finishTurn shows the failure text, has frameOf build the frame,
 * commits it, and only then traces, tells the hooks and tells the view. An error from the commit
 * is written into the Ending, so the later steps report a failed turn. frameOf moves the prompt
 * and the record out of the turn, so a turn can be finished only once.
 */
#include <fmt/ranges.h>

#include "engine/agent/turn/turn_hooks.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"

namespace tarv::turn {
namespace {

// The output count is what was reported plus what was estimated: 500 reported and 40 estimated
// give 540, marked as not exact. A count that was not reported becomes 0 and is not exact either.
// A clock that was set back gives a duration of 0; without the max the cast to unsigned would make
// it huge.
TurnSummary summaryOf(const TurnState& turn) {
  const std::int64_t now = clock::nowMs();
  return {.startedAtMs = turn.startedAtMs,
          .completedAtMs = now,
          .thinkingMs = turn.thinkingMs,
          .durationMs = static_cast<std::uint64_t>(std::max<std::int64_t>(0, now - turn.startedAtMs)),
          .inputTokens = turn.usage.input.value_or(0),
          .outputTokens = turn.usage.output.value_or(0) + turn.estimatedOutput,
          .inputExact = turn.usage.input.has_value(),
          .outputExact = turn.usage.output.has_value() && turn.estimatedOutput == 0};
}

// An error may have ended the turn between a call and its result: no provider takes such a history.
void dropUnansweredCalls(TurnRecord& record) {
  // Looks at the last step only; earlier ones stay as they are.
  if (record.steps.empty()) return;
  ModelStep& last = record.steps.back();
  const auto unanswered = [&](const ToolCall& call) {
    return std::ranges::find(last.results, call.id, &ToolResult::callId) == last.results.end();
  };
  if (std::erase_if(last.calls, unanswered) == 0) return;
  // The replay belongs to the reply with all its calls, so it no longer fits once one of them is
  // gone.
  last.replay.reset();
  if (last.calls.empty() && !last.assistant) record.steps.pop_back();
}

ConversationFrame frameOf(TurnState& turn, const Ending& ending) {
  TurnRecord& record = turn.record.turn;
  dropUnansweredCalls(record);
  record.summary = summaryOf(turn);
  if (ending.end == TurnEnd::completed) {
    return AnsweredTurn{.user = std::move(turn.record.user),
                        .assistant = ending.answer,
                        .turn = std::move(record),
                        .replay = ending.replay};
  }
  InterruptedTurn frame{
      .user = std::move(turn.record.user), .call = turn.openCall, .failed = ending.end == TurnEnd::failed};
  // Without an answer `assistant` stays unset, which traceCutOff tells apart from a partial
  // answer; the failure message is then not in the frame either.
  if (!ending.answer.empty()) {
    frame.assistant = ending.answer;
    // Whoever goes on has to know why it stops there.
    if (frame.failed && !ending.message.empty()) *frame.assistant += '\n' + ending.message;
  }
  // Has to run before the record is moved into the frame below. A tool with two results is listed
  // twice.
  for (const ModelStep& step : record.steps) {
    for (const ToolResult& result : step.results) frame.completedTools.push_back(result.toolName);
  }
  frame.turn = std::move(record);
  return frame;
}

// How far a turn had come that did not complete.
void traceCutOff(const TurnState& turn, const ConversationFrame& frame) {
  const auto* cut = std::get_if<InterruptedTurn>(&frame);
  if (!cut || !log::enabled()) return;
  // The first case that holds wins, so an open call hides finished tools, and these hide a partial
  // answer.
  const std::string_view kind = cut->call                      ? "active_tool_call_present"
                                : !cut->completedTools.empty() ? "completed_tools_present"
                                : cut->assistant               ? "partial_assistant_only"
                                                               : "no_assistant_output";
  log::event(turn.trace(), "agent", cut->failed ? "stream_failure_history_persisted" : "interrupt_persisted",
             "kind={} partial_bytes={} tool={} completed_tools={}", kind, cut->assistant.value_or("").size(),
             cut->call ? cut->call->name : "none", fmt::join(cut->completedTools, ","));
}

// Tests look here at what a crash would leave.
void holdForTest() {
  constexpr int longestMs = 60'000;
  const auto held = env::get("TARV_TEST_CANCEL_END_HELD");
  const auto release = env::get("TARV_TEST_CANCEL_END_RELEASE");
  if (!held || !release || !paths::isAbsolute(*held) || !paths::isAbsolute(*release)) return;
  if (!fs::writeNewFile(*held, "cancel_end_held")) return;
  for (int ms = 0; ms < longestMs && !fs::exists(fs::here, *release); ++ms) clock::sleepMs(1);
}

}  // namespace

TurnResult finishTurn(TurnState& turn, Ending ending) {
  log::event(turn.trace(), "agent", "prompt_finish", "reason={}", ending.reason);
  const TurnHost& host = turn.host;
  if (ending.end != TurnEnd::completed && !ending.answer.empty()) breakAnswer(turn);
  if (!ending.message.empty()) {
    host.view.assistantOutput({.kind = AssistantOutput::Kind::turnFailure, .text = ending.message});
    host.view.assistantOutput({.kind = AssistantOutput::Kind::turnFailure, .text = "\n"});
  }

  // A turn that could not be kept has failed, whatever the model said.
  const auto check = [&](const Result<>& done) {
    // The first error stays: a failed commit does not replace the one that ended the turn.
    if (done || ending.error) return;
    ending.error = done.error();
    ending.end = TurnEnd::failed;
  };
  if (ending.stop == StopReason::cancelled) holdForTest();
  const ConversationFrame frame = frameOf(turn, ending);
  check(host.recorder.commitTurn(frame));
  traceCutOff(turn, frame);
  // Stands after the commit, so that a turn which failed only there gets a stop reason too.
  if (!ending.stop && ending.end == TurnEnd::failed) ending.stop = StopReason::endTurn;
  // Reads ending.message, which the return below moves away.
  tellEndHooks(turn, ending);
  host.view.turnFinished(turn.id, ending.end, ending.stop);
  return {.end = ending.end,
          .reason = std::move(ending.reason),
          .answer = std::move(ending.carried) + ending.answer,
          .message = std::move(ending.message),
          .error = ending.error,
          .usage = turn.usage,
          .steps = turn.steps};
}

}  // namespace tarv::turn
