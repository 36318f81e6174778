#include "engine/agent/tool_round.h"

#include "engine/agent/turn.h"
#include "engine/base/clock.h"
#include "engine/conversation/tool_error.h"

namespace tarv {

Result<std::vector<ToolCall>> ToolRunner::prepare(std::vector<ToolCall> calls, const Conversation&) {
  return calls;
}

// LATER: admission, parallel groups, guards and results cut to their limit.
Result<ToolRound> ToolRunner::run(const std::vector<ToolCall>& calls, const CancelToken& cancel) {
  ToolRound round;
  const TurnHost& host = setup_.host;
  const auto tell = [&](const ToolEvent& event) {
    if (host.toolEvent) host.toolEvent(event);
  };
  for (const ToolCall& call : calls) {
    if (call.providerExecuted) {
      round.results.push_back({.callId = call.id,
                               .toolName = call.name,
                               .output = call.providerResult.value_or(""),
                               .providerNative = true,
                               .createdAtMs = clock::nowMs()});
      continue;
    }
    ToolEvent event{
        .turnId = setup_.turnId, .callId = call.id, .toolName = call.name, .arguments = call.arguments};
    if (host.describeCall) event.title = host.describeCall(call);
    round.cancelled = round.cancelled || cancel.cancelled();
    if (!round.cancelled) tell(event);
    event.kind = ToolEvent::Kind::ended;

    Result<ToolRunResult> run = fail(Error::UnsupportedTool);
    if (host.executeTool && !round.cancelled) run = host.executeTool(call, {});
    if (cancel.cancelled() && (round.cancelled || (!run && run.error() == Error::Cancelled))) {
      if (!std::exchange(round.cancelled, true)) round.openCall = call.id;
      event.outcome = ToolOutcome::cancelled;
      tell(event);
      continue;
    }

    ToolResult result{.callId = call.id, .toolName = call.name, .createdAtMs = clock::nowMs()};
    if (run) {
      result.output = std::move(run->output.text);
      result.failed = run->output.failed;
      result.images = std::move(run->output.images);
      result.file = run->file;
      if (!run->displayText.empty()) result.displayOutput = std::move(run->displayText);
      round.usage.add(run->usage);
      if (run->wholeFileRead) round.wholeReads.push_back(call.id);
      if (!run->modelNote.empty())
        round.notes.push_back({.role = Role::user, .injected = true, .text = std::move(run->modelNote)});
    } else {
      result.output = tools::failureResult(call.name, run.error());
      result.failed = true;
    }
    result.outputBytes = result.output.size();
    event.outcome = result.failed ? ToolOutcome::failed : ToolOutcome::completed;
    event.text = result.displayOutput.value_or(result.output);
    tell(event);
    round.results.push_back(std::move(result));
  }
  return round;
}

}  // namespace tarv
