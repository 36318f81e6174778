#include "engine/agent/tool_round.h"

#include <fmt/format.h>

#include "engine/agent/turn.h"
#include "engine/base/clock.h"

namespace tarv {

Result<std::vector<ToolCall>> ToolRunner::prepare(std::vector<ToolCall> calls, const Conversation&) {
  return calls;
}

// LATER: admission, parallel groups, guards and results cut to their limit.
Result<ToolRound> ToolRunner::run(const std::vector<ToolCall>& calls) {
  ToolRound round;
  for (const ToolCall& call : calls) {
    ToolResult result{.callId = call.id, .toolName = call.name, .createdAtMs = clock::nowMs()};
    ToolEvent event{.turnId = setup_.turnId, .callId = call.id, .toolName = call.name};
    if (setup_.cancel.cancelled()) {
      round.cancelled = true;
      result.output = "Cancelled";
      result.failed = true;
      round.results.push_back(std::move(result));
      continue;
    }
    event.arguments = call.arguments;
    if (setup_.host.describeCall) event.title = setup_.host.describeCall(call);
    if (setup_.host.toolEvent) setup_.host.toolEvent(event);

    Result<ToolRunResult> run = setup_.host.executeTool ? setup_.host.executeTool(call, {})
                                                        : Result<ToolRunResult>(fail(Error::UnsupportedTool));
    if (run) {
      result.output = std::move(run->output.text);
      result.failed = run->output.failed;
      result.images = std::move(run->output.images);
      result.file = run->file;
      if (!run->displayText.empty()) result.displayOutput = std::move(run->displayText);
      round.usage.add(run->usage);
      if (!run->modelNote.empty())
        round.notes.push_back({.role = Role::user, .injected = true, .text = std::move(run->modelNote)});
    } else {
      if (run.error() == Error::Cancelled && setup_.cancel.cancelled()) round.cancelled = true;
      result.output = fmt::format("{} failed: {}", call.name, errorName(run.error()));
      result.failed = true;
    }
    result.outputBytes = result.output.size();

    event.kind = ToolEvent::Kind::ended;
    event.outcome = round.cancelled ? ToolOutcome::cancelled
                    : result.failed ? ToolOutcome::failed
                                    : ToolOutcome::completed;
    event.text = result.displayOutput.value_or(result.output);
    if (setup_.host.toolEvent) setup_.host.toolEvent(event);
    round.results.push_back(std::move(result));
  }
  return round;
}

}  // namespace tarv
