/*
 * Runs the tool calls of one model reply and gathers their results, notes and usage into a
 * ToolRound. prepare() comes first and leaves the planned calls and the rules in members; run()
 * then works through them in groups. The calls of a group are admitted in order, those without a
 * ready answer are executed, perhaps on several threads, and their ends are recorded. ended_
 * counts the calls already dealt with; when an error breaks the loop, closeOpenCalls() goes on
 * from there, so that the remaining calls are told as ended too.
 */
#include "engine/agent/tool_round.h"

#include "engine/agent/call_groups.h"
#include "engine/agent/call_preparation.h"
#include "engine/agent/call_report.h"
#include "engine/agent/call_result.h"
#include "engine/agent/call_targets.h"
#include "engine/agent/turn.h"
#include "engine/base/trace.h"
#include "engine/conversation/tool_error.h"

namespace tarv {
namespace {

constexpr std::size_t readersAtOnce = 8;

CallOutcome cancelledCall(const PlannedCall& call) {
  return {.end = ToolOutcome::cancelled, .label = std::string(toolReports::stoppedLabel(call.runs))};
}

// The provider has run the call itself, so its result is passed on as a success, empty if it sent
// none.
CallOutcome providerOutcome(const ToolCall& call) {
  return {.run = {.output = ToolOutput::success(call.providerResult.value_or(""))}};
}

}  // namespace

std::vector<ToolCall> ToolRunner::prepare(std::vector<ToolCall> calls, const CancelToken& cancel) {
  calls_ = toolCalls::prepare(std::move(calls), setup_.host, setup_.options.model.model, cancel);
  rules_ = toolCalls::loadRules(calls_, setup_.host);
  std::vector<ToolCall> readable;
  for (const PlannedCall& planned : calls_) readable.push_back(planned.call);
  return readable;
}

ToolRound ToolRunner::run(const CancelToken& cancel) {
  // The rules go in first, so they stand before the notes that tools add.
  ToolRound round{.notes = std::move(rules_)};
  ended_ = 0;
  guards_.beginRound(calls_);
  while (ended_ < calls_.size() && !round.error) {
    const Calls next = Calls(calls_).subspan(ended_, countTogether());
    const auto ran = runTogether(next, cancel, round);
    if (!ran) round.error = ran.error();
  }
  if (round.error)
    closeOpenCalls(round);
  else
    round.stop = guards_.endRound();
  return round;
}

// Reads come together where nobody may have to be asked in between.
std::size_t ToolRunner::countTogether() const {
  const CallGroup group = tools::planParallelGroup(Calls(calls_).subspan(ended_));
  const auto& mode = setup_.host.permissionMode;
  const bool asks = !mode || mode() == PermissionMode::ask;
  // In ask mode a group of four reads is run one by one, as a question may come before any of
  // them; otherwise all four run together. A host that tells no mode counts as asking.
  if (group.count < 2 || (group.kind == CallGroupKind::readOnly && asks)) return 1;
  log::trace("tool", "event=parallel_tool_group kind={} calls={}", tools::groupName(group.kind), group.count);
  return group.count;
}

Result<> ToolRunner::runTogether(Calls calls, const CancelToken& cancel, ToolRound& round) {
  // Nothing of the group starts until all of it is admitted. If an admission fails, ended_ has not
  // moved and closeOpenCalls() covers the whole group.
  std::vector<Admission> admissions;
  for (const PlannedCall& call : calls) {
    if (call.call.providerExecuted)
      admissions.push_back({.answer = providerOutcome(call.call)});
    else
      admissions.push_back(TRY(admission_.admit(call, cancel)));
  }
  for (std::size_t at = 0; at < calls.size(); ++at) {
    if (!admissions[at].answer) tellStart(calls[at]);
  }

  std::vector<CallOutcome> outcomes(calls.size());
  Result<> kept;
  const auto run = [&](std::size_t at) {
    Admission& admission = admissions[at];
    outcomes[at] = admission.answer ? std::move(*admission.answer) : execute(calls[at], admission.permit);
  };
  // Takes no lock although it changes round and ended_, so it must be called for one call at a
  // time and in their order: results are appended, and ended_ stands for the first call still
  // open.
  const auto ended = [&](std::size_t at) {
    const bool cutOff = outcomes[at].end == ToolOutcome::cancelled;
    if (cutOff && !round.openCall) round.openCall = calls[at].call.id;
    // Counted before keep(), which tells the end itself even when it fails; otherwise
    // closeOpenCalls() would tell it again.
    ++ended_;
    if (cutOff)
      tellEnd(calls[at], outcomes[at]);
    else if (auto done = keep(calls[at], std::move(outcomes[at]), round); !done && kept)
      kept = done;
  };
  if (calls.size() == 1) {
    run(0);
    ended(0);
  } else {
    const bool reads = tools::planParallelGroup(calls).kind == CallGroupKind::readOnly;
    workers_.run(calls.size(), reads ? readersAtOnce : calls.size(), run, ended);
  }
  TRY(kept);
  return checkCancelled(cancel);
}

// On any thread.
CallOutcome ToolRunner::execute(const PlannedCall& planned, const ToolPermit& permit) const {
  const TurnHost& host = setup_.host;
  const ToolCall& call = planned.runs;
  if (permit.cancel.cancelled()) return cancelledCall(planned);
  // Both hooks come before the tool runs; afterwards the file would already be changed.
  if (permit.change) {
    if (host.capture) host.capture(CaptureMoment::awaitCapture);
    if (host.captureBeforeTool) host.captureBeforeTool(permit.change->target.path, call.name);
  }
  Result<ToolRunResult> run = fail(Error::UnsupportedTool);
  try {
    if (host.executeTool) run = host.executeTool(call, permit);
  } catch (const std::bad_alloc&) {
    // Turned into an error here, so that it does not leave a worker thread as an exception.
    run = fail(Error::OutOfMemory);
  }
  // Cancelled counts as a cut off call only if the permit's token was cancelled; otherwise it is
  // treated as a failure like others.
  if (!run && run.error() == Error::Cancelled && permit.cancel.cancelled()) return cancelledCall(planned);
  if (!run) {
    CallOutcome failed = CallOutcome::notRun(tools::failureResult(call.name, run.error()));
    // These two also end the turn, once keep() has stored the result; after other errors the round
    // goes on.
    if (run.error() == Error::OutOfMemory || run.error() == Error::TerminalHungUp) failed.fatal = run.error();
    return failed;
  }
  CallOutcome outcome{.run = std::move(*run)};
  if (outcome.run.output.failed) outcome.end = ToolOutcome::failed;
  return outcome;
}

Result<> ToolRunner::keep(const PlannedCall& call, CallOutcome outcome, ToolRound& round) {
  const TurnHost& host = setup_.host;
  auto result = toolResults::finish(call.call, outcome, setup_.options.maxToolResultBytes, host.saveResult);
  if (!result) {
    outcome.end = ToolOutcome::failed;
    tellEnd(call, outcome);
    return fail(result.error());
  }
  // Has to see the outcome before its note is moved out below.
  guards_.note(call, outcome, *result);
  ToolRunResult& run = outcome.run;
  for (const std::string& notice : run.notices) {
    if (host.notice) host.notice(notice, NoticeLevel::info, false);
  }
  round.usage.add(run.usage);
  if (run.wholeFileRead) round.wholeReads.push_back(call.call.id);
  if (!run.modelNote.empty()) round.notes.push_back(std::move(run.modelNote));
  // Comes before the move into round.results, since the shown text points into result.
  tellEnd(call, outcome, result->displayOutput ? *result->displayOutput : result->output);
  round.results.push_back(std::move(*result));
  return outcome.fatal ? fail(*outcome.fatal) : Result<>();
}

// What was known before the round ended is kept; the rest is told as not run.
void ToolRunner::closeOpenCalls(ToolRound& round) {
  const bool denied = round.error == Error::NonInteractivePermissionRequired;
  const auto ended = [&](const PlannedCall& call) {
    if (round.error == Error::Cancelled) return cancelledCall(call);
    return CallOutcome::notRun(std::string(errorName(*round.error)),
                               denied ? ToolOutcome::denied : ToolOutcome::failed,
                               denied ? "Denied" : "Failed");
  };
  // Calls whose answer is known get a result as usual, and a failing keep() does not stop the
  // loop. The others are only told as ended: cancelled, denied or failed, depending on the round's
  // error.
  for (; ended_ < calls_.size(); ++ended_) {
    const PlannedCall& call = calls_[ended_];
    if (call.call.providerExecuted)
      (void)keep(call, providerOutcome(call.call), round);
    else if (call.answer)
      (void)keep(call, *call.answer, round);
    else
      tellEnd(call, ended(call));
  }
}

void ToolRunner::tellStart(const PlannedCall& call) const {
  const TurnHost& host = setup_.host;
  if (!host.toolEvent) return;
  host.toolEvent({.kind = ToolEvent::Kind::started,
                  .turnId = setup_.turnId,
                  .callId = call.call.id,
                  .toolName = call.runs.name,
                  .arguments = call.runs.arguments,
                  .title = host.describeCall ? host.describeCall(call.runs) : ""});
}

void ToolRunner::tellEnd(const PlannedCall& call, const CallOutcome& outcome, std::string_view shown) const {
  if (!setup_.host.toolEvent) return;
  ToolEvent event = toolReports::ended(setup_.host, call, outcome, shown);
  event.turnId = setup_.turnId;
  setup_.host.toolEvent(event);
}

}  // namespace tarv
