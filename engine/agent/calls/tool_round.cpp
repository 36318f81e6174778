/*
 * Takes the tool calls of one reply from preparation to results, group by group. prepare() has to
 * come first: it fills calls_ and rules_, which run() then uses up. In each group the calls are
 * admitted, run, finished for the user and kept in the ToolRound; ended_ counts the kept ones from
 * the front and so marks where the next group begins. After the last group the guards and hooks
 * may still stop the turn. An error leaves the loop early, and closeOpenCalls() then accounts for
 * the remaining calls.
 */
#include "engine/agent/calls/tool_round.h"

#include "engine/agent/calls/call_hooks.h"
#include "engine/agent/calls/call_preparation.h"
#include "engine/agent/calls/call_report.h"
#include "engine/agent/calls/call_result.h"
#include "engine/agent/calls/call_run.h"
#include "engine/agent/calls/call_targets.h"
#include "engine/agent/calls/subagent_answers.h"
#include "engine/agent/turn/run_observer.h"
#include "engine/base/system/trace.h"
#include "engine/conversation/error_body.h"
#include "engine/conversation/tool_error.h"

namespace tarv {
namespace {

// Passed to the workers for a group of reads, even one of 20; other groups pass their own size.
constexpr std::size_t readersAtOnce = 8;

// Providers say in the text alone that one of their tools has failed.
CallOutcome providerOutcome(const ToolCall& call) {
  const std::string& text = *call.providerResult;
  if (conversation::isExecutionFailure(text))
    return {.run = {.output = ToolOutput::failure(text)}, .end = ToolOutcome::failed};
  return {.run = {.output = ToolOutput::success(text)}};
}

// Models know this tool from other programs, or from a request that offered it.
std::string visionUnavailable(const ToolRoundSetup& setup) {
  // Unknown image support counts as native except behind a gateway, where the model is not pointed
  // to an input it may lack.
  const bool gateway = setup.options.model.provider.kind == ProviderKind::gateway;
  const bool native =
      setup.images == ImageSupport::native || (setup.images == ImageSupport::unknown && !gateway);
  return conversation::formatToolError(
      {.toolName = "vision",
       .message = "Vision is unavailable for this request.",
       .suggestion = native ? "Continue using the model's native image input without Vision."
                            : "Continue without Vision."});
}

std::string_view endWord(const PlannedCall& call, const ToolResult& result) {
  if (!call.call.usable())
    return call.call.argumentsState == ArgumentsState::nonObjectJson ? "non_object_json" : "malformed_json";
  if (result.failed) return "error";
  return result.file ? "diff" : "model_output";
}

}  // namespace

std::vector<ToolCall> ToolRunner::prepare(std::vector<ToolCall> calls, const CancelToken& cancel) {
  calls_ = toolCalls::prepare(std::move(calls), setup_.host, setup_.options.model.model, cancel);
  rules_ = toolCalls::loadRules(calls_, setup_.host);
  // The runner outlives the round: a stop left from an earlier one would deny the new calls below.
  hookStop_.clear();
  std::vector<ToolCall> readable;
  for (PlannedCall& planned : calls_) {
    planned.title = toolReports::titleOf(setup_.host, planned.runs, setup_.conversation);
    // Only nonNative lets the call go on; native and unknown both get this answer. One that
    // preparation has already given stays.
    if (planned.runs.name == "vision" && setup_.images != ImageSupport::nonNative && !planned.answer)
      planned.answer = CallOutcome::notRun(visionUnavailable(setup_));
    hear(planned.hookWord, rules_);
    readable.push_back(planned.call);
  }
  // A second pass, because the hook of the last call may stop the turn: with three calls, the
  // first two must be denied as well. Calls that the provider has executed keep their results.
  for (PlannedCall& planned : calls_) {
    if (!hookStop_.empty() && !planned.answer && !planned.call.providerExecuted)
      planned.answer = CallOutcome::notRun(hookStop_, ToolOutcome::denied, "Stopped");
  }
  return readable;
}

ToolRound ToolRunner::run(const CancelToken& cancel) {
  ToolRound round{.notes = std::move(rules_)};
  ended_ = 0;
  guards_.beginRound(calls_);
  while (ended_ < calls_.size() && !round.error) {
    const auto ran = runGroup(nextGroup(), cancel, round);
    if (!ran) round.error = ran.error();
  }
  // After an error the guards do not count the round, and the hooks for the whole round are not
  // told.
  if (round.error)
    closeOpenCalls(round);
  else
    round.stop = guards_.endRound();
  if (!round.error) hear(toolCalls::tellHooksOfAll(calls_, setup_.host, cancel), round.notes);
  // A hook's stop replaces one from the guards, and is set even when an error ended the round.
  if (!hookStop_.empty()) round.stop = {"hook_stop", hookStop_};
  if (round.stop)
    log::event({.turn = setup_.turnId}, "tool", round.stop->reason, "tool_call_count={}", calls_.size());
  return round;
}

// The first hook that ends the turn says why.
void ToolRunner::hear(const HookWord& word, std::vector<ContextNote>& notes) {
  if (!word.context.empty()) notes.push_back({.text = word.context});
  if (hookStop_.empty()) hookStop_ = word.stop;
}

// Reads run together where nobody may have to be asked in between; most other calls run alone.
CallGroup ToolRunner::nextGroup() const {
  const CallGroup group = toolCalls::planParallelGroup(Calls(calls_).subspan(ended_));
  const bool asks = setup_.host.tools.permissionMode() == PermissionMode::ask;
  // A count of at least 1 keeps the loop in run() moving. In ask mode five reads planned together
  // become five groups of one; groups of another kind stay whole.
  if (group.count < 2 || (group.kind == CallGroupKind::readOnly && asks)) return {.count = 1};
  log::trace("tool", "event=parallel_tool_group kind={} calls={}", toolCalls::groupName(group.kind),
             group.count);
  return group;
}

// The whole group is admitted before any of it starts. If one admission fails, no call of the
// group has run or been announced, and ended_ still points at its first.
Result<std::vector<Admission>> ToolRunner::admit(Calls calls, const CancelToken& cancel) {
  std::vector<Admission> admissions;
  for (const PlannedCall& call : calls) {
    if (call.call.providerExecuted)
      admissions.push_back({.answer = providerOutcome(call.call)});
    else
      admissions.push_back(TRY(admission_.admit(call, cancel)));
  }
  return admissions;
}

Result<> ToolRunner::runGroup(const CallGroup& group, const CancelToken& cancel, ToolRound& round) {
  const Calls calls = Calls(calls_).subspan(ended_, group.count);
  std::vector<Admission> admissions = TRY(admit(calls, cancel));
  for (std::size_t at = 0; at < calls.size(); ++at) {
    // Refused calls are not announced as started. Those the provider executed are, though their
    // answer is already there.
    if (admissions[at].answer && !calls[at].call.providerExecuted) continue;
    log::event({.turn = setup_.turnId}, "tool", "execution_start", "call={} tool={}", calls[at].call.id,
               calls[at].runs.name);
    tellStart(calls[at]);
  }

  std::vector<CallOutcome> outcomes(calls.size());
  // May run for several calls at once: each uses only its own index, and outcomes has its full
  // size beforehand, so no slot moves.
  const auto run = [&](std::size_t at) {
    Admission& admission = admissions[at];
    if (calls[at].tool && calls[at].tool->kind == ToolKind::subagent && setup_.conversation)
      admission.permit.userUnanswered = subagentAnswers::userUnanswered(*setup_.conversation);
    if (admission.answer) {
      outcomes[at] = std::move(*admission.answer);
      return;
    }
    RunObserver* const observer = setup_.host.observer;
    if (observer) observer->toolStarted(calls[at].runs);
    outcomes[at] = toolCalls::run(setup_.host, calls[at], admission.permit);
    if (observer) observer->toolEnded(calls[at].runs, outcomes[at].run, outcomes[at].end == ToolOutcome::cancelled);
    toolCalls::tellHooks(calls[at], outcomes[at], setup_.host, setup_.options.maxToolResultBytes, cancel);
  };
  // Each end is told at once; the results stand in the order of the calls.
  std::vector<std::optional<ToolResult>> results(calls.size());
  // If call 2 of 0, 1, 2 ends first, its end is told but its result waits. When 0 ends, 0 is kept;
  // when 1 ends, 1 and 2 are kept. The lambda changes shared state without a lock, so its calls
  // must not overlap.
  std::size_t inOrder = 0;
  Result<> kept;
  const auto ended = [&](std::size_t at) {
    results[at] = finish(calls[at], outcomes[at]);
    for (; inOrder < calls.size() && results[inOrder]; ++inOrder) {
      // Counted before keep(), which compares ended_ with the number of calls to know whether this
      // is the last.
      ++ended_;
      const auto done = keep(calls[inOrder], outcomes[inOrder], std::move(*results[inOrder]), round);
      // The first error stays, while later results of the group are still kept.
      if (kept) kept = done;
    }
  };
  if (calls.size() == 1) {
    run(0);
    ended(0);
  } else {
    const bool reads = group.kind == CallGroupKind::readOnly;
    workers_.run(calls.size(), reads ? readersAtOnce : calls.size(), run, ended);
  }
  TRY(kept);
  // Checked last, so that a cancel does not lose finished results, and a fatal error goes before
  // it.
  return checkCancelled(cancel);
}

// The outcome becomes a result, and the user hears of it.
ToolResult ToolRunner::finish(const PlannedCall& call, CallOutcome& outcome) const {
  // The empty result only fills the slot, so that later calls are not held up; keep() drops it.
  if (outcome.cutOff) {
    tellEnd(call, outcome);
    return {};
  }
  const TurnHost& host = setup_.host;
  ToolResult result = toolCalls::finish(call.call, outcome, setup_.options.maxToolResultBytes, host.recorder);
  log::event({.turn = setup_.turnId}, "tool", "after_tool_execution", "call={} tool={} outcome={} bytes={}",
             call.call.id, call.runs.name, endWord(call, result), result.output.size());
  if (host.observer) host.observer->resultGiven(call.runs, result);
  if (outcome.run.file) {
    FilePresentation file = *outcome.run.file;
    file.lifecycleId = {setup_.turnId, call.call.id};
    result.file = std::move(file);
  }
  for (const std::string& notice : outcome.run.notices) {
    host.view.notice(notice, NoticeLevel::info, false);
  }
  // This comes before keep(), so a warning that the guards add for the model is not in the text
  // shown here.
  tellEnd(call, outcome, result.displayOutput ? *result.displayOutput : result.output);
  return result;
}

// An error ends the turn.
Result<> ToolRunner::keep(const PlannedCall& call, const CallOutcome& outcome, ToolResult result,
                          ToolRound& round) {
  if (outcome.cutOff) {
    if (!round.openCall) round.openCall = call.call.id;
    return {};
  }
  // Has to come before saving and storing, since it may add a warning to the output that both
  // should hold.
  guards_.note(call, outcome, result);
  const ToolRunResult& run = outcome.run;
  round.usage.add(run.usage);
  if (run.wholeFileRead) round.wholeReads.push_back(call.call.id);
  if (!run.modelNote.empty()) round.notes.push_back({.text = run.modelNote});
  hear(outcome.hookWord, round.notes);
  // With three calls this saves the first two; the last is left out, as is any kept after an
  // error.
  if (!round.error && ended_ < calls_.size()) setup_.host.recorder.saveToolResult(result);
  round.results.push_back(std::move(result));
  // Reported only after the result is stored, so the call that ends the turn still has one.
  return outcome.fatal ? fail(*outcome.fatal) : Result<>();
}

// What was known before the round ended is kept; the rest is told as not run.
void ToolRunner::closeOpenCalls(ToolRound& round) {
  const auto known = [&round](const PlannedCall& call) -> std::optional<CallOutcome> {
    if (call.call.providerExecuted) return providerOutcome(call.call);
    if (call.answer || round.error != Error::NonInteractivePermissionRequired) return call.answer;
    // Whoever goes on with the session has to know what was wanted.
    return CallOutcome::notRun(
        "Not executed: an action of this step needs the user's approval, and nobody could be asked.",
        ToolOutcome::denied, "Not executed");
  };
  // ended_ rises only after the call is dealt with, unlike in runGroup(); keep() does not save
  // here anyway, as round.error is set.
  for (; ended_ < calls_.size(); ++ended_) {
    const PlannedCall& call = calls_[ended_];
    if (auto outcome = known(call)) {
      ToolResult result = finish(call, *outcome);
      (void)keep(call, *outcome, std::move(result), round);
    } else if (round.error == Error::Cancelled) {
      // Only the view hears of these calls. They add nothing to round.results, which may then be
      // shorter than the list of calls.
      tellEnd(call, toolCalls::cancelled(call));
    } else {
      tellEnd(call, CallOutcome::notRun(std::string(errorName(*round.error)), ToolOutcome::failed, "Failed"));
    }
  }
}

void ToolRunner::tellStart(const PlannedCall& call) const {
  const TurnHost& host = setup_.host;
  host.view.toolEvent({.kind = ToolEvent::Kind::started,
                       .turnId = setup_.turnId,
                       .callId = call.call.id,
                       .toolName = call.runs.name,
                       .arguments = call.runs.arguments,
                       .title = call.title});
}

void ToolRunner::tellEnd(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown) const {
  ToolEvent event = toolReports::ended(call, outcome, shown);
  // The report is made without the turn's id, so it is filled in before the event goes out.
  event.turnId = setup_.turnId;
  setup_.host.view.toolEvent(event);
}

}  // namespace tarv
