/*
 * Takes one prepared call through host.tools.execute and turns a result, an error code or a
 * std::bad_alloc into one CallOutcome. The cancel flag is read before the tool starts and again
 * once it has failed, which tells a stopped call from one that went wrong by itself.
 */
#include "engine/agent/calls/call_run.h"

#include "engine/agent/calls/call_groups.h"
#include "engine/agent/calls/call_report.h"
#include "engine/conversation/tool_error.h"
#include "engine/tools/mutation.h"

namespace tarv::toolCalls {
namespace {}  // namespace

CallOutcome run(const TurnHost& host, const PlannedCall& call, const ToolPermit& permit) {
  if (permit.cancel.cancelled()) return cancelled(call);
  Result<ToolRunResult> run = fail(Error::UnsupportedTool);
  try {
    run = host.tools.execute(call.runs, permit);
  } catch (const std::bad_alloc&) {
    run = fail(Error::OutOfMemory);
  }
  if (run) {
    CallOutcome outcome{.run = std::move(*run)};
    // A result that did not fail stands even if the cancel came while the tool ran: its work is
    // done.
    if (!outcome.run.output.failed) return outcome;
    outcome.end = ToolOutcome::failed;
    if (permit.cancel.cancelled()) {
      outcome.end = ToolOutcome::cancelled;
      outcome.label = toolReports::stoppedLabel(call.runs);
    }
    return outcome;
  }
  // Both tests are needed: a Cancelled error without the user's cancel is reported as a plain
  // failure.
  if (run.error() == Error::Cancelled && permit.cancel.cancelled()) return cancelled(call);
  CallOutcome failed = CallOutcome::notRun(conversation::failureResult(call.runs.name, run.error()));
  if (run.error() == Error::OutOfMemory || run.error() == Error::TerminalHungUp) failed.fatal = run.error();
  return failed;
}

CallOutcome cancelled(const PlannedCall& call) {
  return {.end = ToolOutcome::cancelled,
          .cutOff = true,
          .label = std::string(toolReports::stoppedLabel(call.runs))};
}

}  // namespace tarv::toolCalls
