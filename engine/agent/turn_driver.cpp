/*
 * Runs a turn as a loop of model calls and tool rounds until something ends it. A reply with calls
 * goes to runTools, which puts the results into the messages for the next step; a reply without
 * calls is the answer. Endings and errors both travel up through runStep, and run makes one Ending
 * of either.
 */
#include "engine/agent/turn_driver.h"

#include "engine/agent/model_call.h"
#include "engine/agent/request.h"
#include "engine/conversation/history_messages.h"

namespace tarv {
namespace {

Shared<ProviderReplay> replayOf(const ModelRef& model, std::string parts) {
  if (parts.empty()) return {};
  return ProviderReplay{.source = model, .parts = std::move(parts)};
}

}  // namespace

TurnDriver::TurnDriver(TurnState& state)
    : state_(state),
      tools_({.host = state.host, .options = state.options, .turnId = state.id, .cancel = state.cancel}) {}

Ending TurnDriver::run() {
  while (true) {
    Result<std::optional<Ending>> step = runStep();
    if (!step) {
      // Cancelled counts as an interruption only when the turn's own token was cancelled; the same
      // error from elsewhere makes the turn fail.
      if (step.error() == Error::Cancelled && state_.cancel.cancelled())
        return {.reason = "interrupted", .end = TurnEnd::interrupted, .stop = StopReason::cancelled};
      return Ending::failed(step.error());
    }
    if (*step) return std::move(**step);

    ++state_.steps;
    // Only tool rounds get here, so an answer on the last allowed step still counts: with maxSteps
    // 3, two rounds and an answer complete the turn, while a third round ends it. A limit of 0 is
    // no limit.
    if (state_.options.maxSteps != 0 && state_.steps >= state_.options.maxSteps) {
      return {.reason = "step_limit",
              .message = "Agent step limit reached; continue with a follow-up prompt if needed.",
              .stop = StopReason::maxTurnRequests};
    }
  }
}

// Nothing when the turn goes on.
Result<std::optional<Ending>> TurnDriver::runStep() {
  TRY(checkCancelled(state_.cancel));
  ModelReply reply = TRY(askModel());
  if (!reply.calls.empty()) return runTools(std::move(reply));
  ++state_.steps;
  return Ending{.reason = "assistant",
                .answer = std::move(reply.text),
                .replay = replayOf(state_.options.model, std::move(reply.replay))};
}

Result<ModelReply> TurnDriver::askModel() {
  auto outcome = TRY(turn::callModel(state_, turn::assembleRequest(state_)));
  if (auto* reply = std::get_if<ModelReply>(&outcome)) return std::move(*reply);
  return fail(Error::ModelError);
}

Result<std::optional<Ending>> TurnDriver::runTools(ModelReply reply) {
  std::vector<ToolCall> calls = TRY(tools_.prepare(std::move(reply.calls), state_.messages));
  ModelMessage said{.role = Role::assistant,
                    .text = std::move(reply.text),
                    .calls = calls,
                    .replay = replayOf(state_.options.model, std::move(reply.replay))};
  ModelStep& step = state_.record.turn.steps.emplace_back();
  // Copies from said, so this has to stand before said is moved into the messages.
  if (!said.text.empty()) step.assistant = said.text;
  step.calls = calls;
  step.replay = said.replay;
  state_.messages.push_back(std::move(said));
  // From here on a crash leaves a trace of the calls.
  if (state_.host.saveStep) TRY(state_.host.saveStep(state_.record));

  ToolRound round = TRY(tools_.run(calls));
  for (const ToolResult& result : round.results) state_.messages.push_back(history::toolMessage(result));
  for (ModelMessage& note : round.notes) state_.messages.push_back(std::move(note));
  step.results = std::move(round.results);
  std::ranges::move(round.files, std::back_inserter(state_.record.turn.files));
  state_.usage.add(round.usage);
  // Looked at only after results, files and usage are recorded, so that the work done before the
  // cancellation stays in the turn.
  if (round.cancelled) return fail(Error::Cancelled);
  if (state_.host.saveStep) TRY(state_.host.saveStep(state_.record));
  if (round.stop) return Ending{.reason = round.stop->reason, .message = round.stop->message};
  return std::nullopt;
}

}  // namespace tarv
