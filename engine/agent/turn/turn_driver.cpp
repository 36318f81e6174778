/*
 * Drives one turn as a loop of steps, each of which asks the model once at most and acts on the
 * answer. A step gives an Ending to finish the turn, nothing to go on, or an error. Replies part
 * ways in runStep: cut ones, ones with tool calls and final ones each have their own handler, and
 * the handlers add to the conversation what the next request should see. Between steps the driver
 * remembers whether it has already nudged the model, the text carried over from cut replies, and
 * how many tool steps passed without a word.
 */
#include "engine/agent/turn/turn_driver.h"

#include <fmt/format.h>

#include "engine/agent/turn/file_touches.h"
#include "engine/agent/turn/run_observer.h"
#include "engine/agent/turn/steering.h"
#include "engine/agent/turn/tool_history.h"
#include "engine/agent/turn/turn_hooks.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/conversation/history_messages.h"
#include "engine/tools/call_titles.h"

namespace tarv {
namespace {

// The model is kept with the parts, since replay data belongs to the one that made it.
Shared<ProviderReplay> replayOf(const TurnState& turn, std::string parts) {
  if (parts.empty()) return {};
  return ProviderReplay{.source = turn.options.model, .parts = std::move(parts)};
}

using text::isBlank;

// The provider has run all of its calls itself, and answered.
bool isAnswerWithSearches(const ModelReply& reply) {
  return reply.finish == FinishReason::stop && !isBlank(reply.text) &&
         std::ranges::all_of(reply.calls, &ToolCall::providerExecuted);
}

// Empties `reply` of its calls, replay and text, so whatever a caller still needs of them must be
// copied before.
ModelStep stepOf(const TurnState& turn, ModelReply& reply) {
  ModelStep step{.calls = std::move(reply.calls), .replay = replayOf(turn, std::move(reply.replay))};
  if (!reply.text.empty()) step.assistant = std::move(reply.text);
  return step;
}

// The client was told of calls that the output limit cut off.
void closeCutCalls(const TurnState& turn, const std::vector<BegunCall>& begun,
                   const std::vector<ToolCall>& running) {
  for (const BegunCall& call : begun) {
    // A call may have been announced under a provisional id and run under another, so either one
    // counts as a match.
    const auto isIt = [&](const ToolCall& runs) {
      return runs.id == call.id || runs.provisionalId == call.id;
    };
    if (std::ranges::any_of(running, isIt)) continue;
    model::closeCall(turn, call, ToolOutcome::failed,
                     fmt::format("Cut off at the output limit before {} ran", tools::shownName(call.name)));
  }
}

}  // namespace

// The tools get a pointer to the turn's messages, so `turn` must outlive the driver and stay where
// it is.
TurnDriver::TurnDriver(TurnState& turn)
    : turn_(turn),
      model_(turn),
      tools_({.host = turn.host,
              .options = turn.options,
              .turnId = turn.id,
              .conversation = &turn.messages,
              .images = turn.capabilities.images}) {}

Ending TurnDriver::run() {
  while (true) {
    answered_ = false;
    RunObserver* const observer = turn_.host.observer;
    if (observer) observer->stepStarted(turn_.steps + 1);
    Result<MaybeEnding> step = runStep();
    if (observer) observer->stepEnded();
    // Only steps in which the model answered count towards the limit. One that ended before its
    // request doesn't; one whose tools failed afterwards does.
    if (answered_) ++turn_.steps;
    // A Cancelled error is an interruption only if the turn's own token was cancelled; otherwise
    // it ends the turn as a failure.
    if (!step && step.error() == Error::Cancelled && turn_.cancel.cancelled()) step = onCancel();
    if (!step) return {.reason = "error", .end = TurnEnd::failed, .error = step.error()};
    if (*step) return std::move(**step);

    // Looked at after the step, so an ending of the step itself wins. With a limit of 3 the turn
    // stops once the third answer has been dealt with, without a fourth request.
    if (turn_.options.maxSteps != 0 && turn_.steps >= turn_.options.maxSteps) {
      log::event(turn_.trace(), "agent", "step_limit_reached", "limit={}", turn_.options.maxSteps);
      return {.reason = "step_limit",
              .message = "Agent step limit reached; continue with a follow-up prompt if needed.",
              .stop = StopReason::maxTurnRequests};
    }
  }
}

// From a request to what became of its answer.
Result<TurnDriver::MaybeEnding> TurnDriver::runStep() {
  if (MaybeEnding ending = TRY(beginStep())) return ending;
  log::event(turn_.trace(), "agent", "step_begin", "messages={}", turn_.messages.size());
  RequestTuning tuning;
  cuts_.tune(tuning);
  tuning.continuesText = !carriedText_.empty();
  // Taken out, so that the instruction goes with one request and isn't repeated in the next.
  tuning.instruction = std::exchange(instruction_, {});
  ModelAnswer answer = TRY(model_.ask(tuning));
  if (auto* ending = std::get_if<Ending>(&answer)) return std::move(*ending);

  answered_ = true;
  Answer& got = std::get<Answer>(answer);
  log::event(turn_.trace(), "agent", "assistant_completion",
             "finish_reason={} bytes={} tool_calls={} provider_finish_reason={}",
             finishReasonName(got.reply.finish.value_or(FinishReason::other)), got.reply.text.size(),
             got.reply.calls.size(), got.reply.rawFinish);
  // Must come before the look at the calls, as a cut reply may hold calls that are incomplete.
  if (got.reply.finish == FinishReason::length) return takeCutReply(std::move(got));
  cuts_.replyWasWhole();
  if (got.reply.calls.empty()) return takeFinalAnswer(std::move(got.reply));
  if (!isAnswerWithSearches(got.reply)) return runTools(std::move(got.reply));
  // The text is taken out before runTools records the reply, and then serves as the final answer.
  // Left in, it would be recorded with the calls and given again at the end.
  ModelReply last{.text = std::exchange(got.reply.text, {}), .finish = FinishReason::stop};
  if (MaybeEnding ending = TRY(runTools(std::move(got.reply)))) return ending;
  return takeFinalAnswer(std::move(last));
}

Result<TurnDriver::MaybeEnding> TurnDriver::beginStep() {
  TRY(checkCancelled(turn_.cancel));
  if (turn_.steps > 0) {
    TRY(turn::noteContextChange(turn_));
    // The list of models may have come meanwhile.
    if (auto known = turn_.host.facts.modelInfo(turn_.options.model.model, false))
      turn_.capabilities = std::move(*known);
  }
  TakenSteering taken = TRY(turn::takeSteering(turn_, SteeringBoundary::model));
  // What was said needs a turn of its own, which goes on from here.
  if (taken.decision == SteeringDecision::handoff) return Ending{.reason = "steering_handoff"};
  const bool steered = taken.decision == SteeringDecision::continueTurn;
  if (steered) nudged_ = false;
  // Has to happen before takeUpInterrupted, which clears the checkpoint whose text is passed here.
  if (steered)
    turn::addSteering(turn_, std::move(taken), turn_.interrupted ? turn_.interrupted->assistant : "");
  return takeUpInterrupted(steered);
}

// What the user says now counts more than what was left undone.
TurnDriver::MaybeEnding TurnDriver::takeUpInterrupted(bool steered) {
  // Cleared at once, so a later step can't take up the same checkpoint again.
  const RecoveryCheckpoint* before = std::exchange(turn_.interrupted, nullptr);
  if (!before || steered) return std::nullopt;
  if (!isBlank(before->assistant)) {
    turn_.host.view.assistantOutput({.kind = AssistantOutput::Kind::started});
    turn_.host.view.assistantOutput({.kind = AssistantOutput::Kind::savedReply, .text = before->assistant});
    turn::breakAnswer(turn_);
  }
  // The saved text ends the turn only if it was being delivered and no tool was involved. In other
  // cases the model is asked again, with an instruction that fits the state of the tools unless
  // the request limit was the cause.
  const bool answered = before->action == RecoveryAction::deliveringResponse &&
                        before->toolState == RecoveryToolState::none && !isBlank(before->assistant);
  if (!answered) {
    if (before->cause != RecoveryCause::requestLimitReached)
      instruction_ = model::instructionAfter(before->toolState);
    return std::nullopt;
  }
  log::event(turn_.trace(), "agent", "recovery_delivered_saved_response", "bytes={}",
             before->assistant.size());
  return Ending{.reason = "recovered_assistant", .answer = before->assistant};
}

// Keeps the answer and saves it before any call runs, then adds the results and saves again.
// `promptAfterwards` goes behind the results, and is dropped if the round ends in an error.
Result<TurnDriver::MaybeEnding> TurnDriver::runTools(ModelReply reply, std::string promptAfterwards) {
  nudged_ = false;
  carriedText_.clear();
  // Counts tool steps in a row without text: two silent ones give 2, and one with text sets it
  // back to 0. An empty reply is then met with a request for a summary from 2 on.
  silentSteps_ = isBlank(reply.text) ? silentSteps_ + 1 : 0;
  if (silentSteps_ == 0) turn::breakAnswer(turn_);
  // Comes before prepare, so that the tools see the arguments in their proper form.
  turn::normalizeCalls(reply.calls, turn_.host.tools.offered());
  reply.calls = tools_.prepare(std::move(reply.calls), turn_.cancel);
  // A copy, because stepOf moves the calls out of the reply, and they are needed below to note
  // which files were touched.
  const std::vector<ToolCall> calls = reply.calls;
  turn::keepAnswer(turn_, stepOf(turn_, reply));
  // From here on a crash leaves a trace of the calls.
  TRY(turn_.host.recorder.saveStep(turn_.record));

  ToolRound round = tools_.run(turn_.cancel);
  turn_.usage.add(round.usage);
  if (round.usage != TokenUsage()) turn_.host.recorder.addUsage(round.usage);
  for (const ToolResult& result : round.results) {
    const auto call = std::ranges::find(calls, result.callId, &ToolCall::id);
    const bool whole = std::ranges::find(round.wholeReads, result.callId) != round.wholeReads.end();
    if (call != calls.end()) turn::recordFileTouch(turn_.record.turn.files, *call, result.failed, whole);
  }
  // Must run before the results are added, since it expects the answer to be the last message.
  if (round.error) forgetOpenCalls(round);
  for (const ToolResult& result : round.results) {
    turn_.messages.push_back(conversation::toolMessage(result));
    if (!result.images.empty() && turn_.capabilities.images == ImageSupport::unknown) {
      turn_.host.view.notice("Images from tools aren't reaching the model, since its provider's list of models "
                             "has not loaded yet.",
                             NoticeLevel::warning, true);
    }
  }
  // The test for emptiness matters: forgetOpenCalls may have removed the step, and then the last
  // one is another step or there is none.
  if (!round.results.empty()) turn_.record.turn.steps.back().results = std::move(round.results);
  for (ContextNote& note : round.notes) turn::addNote(turn_, std::move(note));
  // Returned only now, so that the results of calls that did finish stay in the conversation and
  // the record.
  if (round.error) return fail(*round.error);

  TRY(turn_.host.recorder.saveStep(turn_.record));
  if (!promptAfterwards.empty()) turn::tellModel(turn_, std::move(promptAfterwards));
  if (!round.stop) return std::nullopt;
  return stopUnlessSteered({.reason = round.stop->reason, .message = round.stop->message});
}

// A call without a result can't stand in a conversation. The one that ran is told by the session's record.
void TurnDriver::forgetOpenCalls(const ToolRound& round) {
  ModelStep& step = turn_.record.turn.steps.back();
  const auto ended = [&](const ToolCall& call) {
    return std::ranges::find(round.results, call.id, &ToolResult::callId) != round.results.end();
  };
  // Remembered before the calls are erased below; onCancel needs it if the turn goes on.
  for (const ToolCall& call : step.calls) {
    if (call.id == round.openCall) turn_.openCall = call;
  }
  if (std::ranges::all_of(step.calls, ended)) return;
  std::erase_if(step.calls, std::not_fn(ended));
  // The replay still speaks of the erased calls, so it goes from both the step and the message.
  step.replay.reset();
  ModelMessage said = turn_.messages.back();
  turn_.messages.pop_back();
  said.calls = step.calls;
  said.replay.reset();
  // An answer without calls or text leaves the record and the conversation together, which keeps
  // the two alike.
  if (said.calls.empty() && said.text.empty()) turn_.record.turn.steps.pop_back();
  // Asks `said` and not `step`, whose element may just have been removed.
  if (!said.calls.empty() || !said.text.empty()) turn_.messages.push_back(std::move(said));
}

// The turn goes on, and the call may have done half of its work.
void TurnDriver::tellCutOff(const ToolCall& call) {
  // Brings back the call that forgetOpenCalls took out, now with a failed result, so the model
  // knows that it was begun. The result below goes to the step added here.
  turn::keepAnswer(turn_, {.calls = {call}});
  const ToolResult result{.callId = call.id,
                          .toolName = call.name,
                          .output = "aborted by user",
                          .failed = true,
                          .createdAtMs = clock::nowMs()};
  turn_.messages.push_back(conversation::toolMessage(result));
  turn_.record.turn.steps.back().results.push_back(result);
}

Result<TurnDriver::MaybeEnding> TurnDriver::takeFinalAnswer(ModelReply reply) {
  // Text carried over from cut replies counts, so an empty last piece doesn't make the whole
  // answer blank.
  const bool blank = isBlank(reply.text) && carriedText_.empty();
  const bool ranTools = std::ranges::any_of(turn_.record.turn.steps,
                                            std::not_fn(&std::vector<ToolCall>::empty), &ModelStep::calls);
  // The first empty reply after tool work gets a gentle reminder without a notice. A second finds
  // nudged_ set, goes to takeEmptyReply and ends there unless the user has said something.
  if (blank && ranTools && reply.finish != FinishReason::other && !nudged_ && turn_.stepLeft()) {
    nudged_ = true;
    if (!reply.replay.empty()) turn::keepAnswer(turn_, stepOf(turn_, reply));
    turn::tellModel(turn_, silentSteps_ >= 2 ? "Summarize what you just did."
                                             : "Your last reply was empty. Give the user your answer now.");
    return std::nullopt;
  }
  if (blank) return takeEmptyReply(reply);
  nudged_ = false;

  turn::breakAnswer(turn_);
  // With no step left, neither a hook nor the user could get another answer, so neither is asked.
  if (turn_.stepLeft()) {
    // Hooks judge the whole answer, carried text included. They come before steering, and the
    // count tells them how often they have put off the end already.
    if (auto more = turn::askStopHooks(turn_, carriedText_ + reply.text, stopsPutOff_)) {
      ++stopsPutOff_;
      carriedText_.clear();
      turn::keepAnswer(turn_, stepOf(turn_, reply));
      turn::tellModel(turn_, std::move(*more));
      return std::nullopt;
    }
    TakenSteering taken = TRY(turn::takeSteering(turn_, SteeringBoundary::finalizing));
    if (taken.decision == SteeringDecision::continueTurn) {
      carriedText_.clear();
      turn::keepAnswer(turn_, stepOf(turn_, reply));
      turn::addSteering(turn_, std::move(taken));
      return std::nullopt;
    }
  }
  return Ending{.reason = "assistant",
                .answer = std::move(reply.text),
                .carried = std::move(carriedText_),
                .replay = replayOf(turn_, std::move(reply.replay))};
}

Result<TurnDriver::MaybeEnding> TurnDriver::takeEmptyReply(const ModelReply& reply) {
  // The flag is set even if no step is left. If it was set before, the turn stops here instead of
  // asking once more.
  const bool nudge = !std::exchange(nudged_, true) && turn_.stepLeft();
  log::event(turn_.trace(), "agent", nudge ? "empty_reply_nudge" : "empty_reply_failed",
             "provider_finish_reason={}", reply.rawFinish);
  const std::string notice =
      reply.rawFinish.empty()
          ? "The model stopped without a reply (finish reason: other). "
          : fmt::format("The model stopped without a reply (provider reason: {}). ", reply.rawFinish);
  if (!nudge)
    return stopUnlessSteered(
        {.reason = "empty_reply", .message = notice + "Continue with a follow-up prompt if needed."});
  turn::sayOperational(turn_, notice + "Asking it to continue.");
  turn::tellModel(turn_,
                  "Your last reply had no text and no tool call. Continue the task: call the next tool you "
                  "need, or give your final answer.");
  return std::nullopt;
}

Result<TurnDriver::MaybeEnding> TurnDriver::takeCutReply(Answer answer) {
  nudged_ = false;
  ModelReply& reply = answer.reply;
  CutPlan plan = cuts_.plan(turn_, reply, answer.begunCalls);
  // Unless the complete calls are to run, the list is emptied, so that closeCutCalls closes every
  // call the client was told of.
  if (plan.action != CutAction::runCompleteCalls) plan.completeCalls.clear();
  closeCutCalls(turn_, answer.begunCalls, plan.completeCalls);
  if (plan.action == CutAction::stop) {
    turn_.host.view.notice("The response hit the provider's length limit and may be incomplete.",
                           NoticeLevel::warning, false);
    Ending ending{.reason = "provider_length",
                  .answer = reply.text,
                  .carried = std::move(carriedText_),
                  .message = std::move(plan.notice),
                  .stop = StopReason::maxTokens};
    // If the user has written meanwhile, the turn goes on and the cut text is handed over with the
    // steering.
    return stopUnlessSteered(std::move(ending));
  }
  turn::sayOperational(turn_, plan.notice);
  if (plan.action == CutAction::runCompleteCalls) {
    reply.calls = std::move(plan.completeCalls);
    TRY(model::fitReplay(turn_, reply, true));
    return runTools(std::move(reply), std::move(plan.prompt));
  }
  // Has to come before stepOf, which moves the text away. Pieces add up over several cuts: "The
  // sun" and then " is up" carry "The sun is up".
  if (plan.action == CutAction::continueText) carriedText_ += reply.text;
  // Calls that won't run would stand without results, so just the text is kept, and nothing at all
  // if it is blank.
  reply.calls.clear();
  reply.replay.clear();
  if (!isBlank(reply.text)) turn::keepAnswer(turn_, stepOf(turn_, reply));
  turn::tellModel(turn_, std::move(plan.prompt));
  return std::nullopt;
}

// What the user has written meanwhile may be just what the model needs.
Result<TurnDriver::MaybeEnding> TurnDriver::stopUnlessSteered(Ending ending) {
  // Steering is left untaken when no step remains to answer it.
  if (!turn_.stepLeft()) return ending;
  TakenSteering taken = TRY(turn::takeSteering(turn_, SteeringBoundary::finalizing));
  if (taken.decision != SteeringDecision::continueTurn) return ending;
  turn::addSteering(turn_, std::move(taken), ending.answer);
  return std::nullopt;
}

// The user may have interrupted the turn only to say something.
Result<TurnDriver::MaybeEnding> TurnDriver::onCancel() {
  const std::string partial = model_.takePartialText();
  TakenSteering taken = TRY(turn::takeSteering(turn_, SteeringBoundary::cancelled));
  log::event(turn_.trace(), "agent", "cancel_observed", "steered={}",
             taken.decision == SteeringDecision::continueTurn);
  if (taken.decision == SteeringDecision::continueTurn) {
    // Told before the steering is added, so the user's words come after the broken-off call and
    // its result. The exchange keeps it from being told twice.
    if (turn_.openCall) tellCutOff(*std::exchange(turn_.openCall, std::nullopt));
    turn::addSteering(turn_, std::move(taken), partial);
    return std::nullopt;
  }
  return Ending{
      .reason = "interrupted", .end = TurnEnd::interrupted, .answer = partial, .stop = StopReason::cancelled};
}

}  // namespace tarv
