/*
 * Turns the calls a model wrote into PlannedCalls, in the same order and number. Each call is
 * repaired, checked for readable arguments, unwrapped from the toolbox, shown to the host's check
 * and then to the hooks. A step that refuses the call sets plan.answer, and the steps of judgement
 * after it are skipped. The model's own call ends up in plan.call, while rewrites by the check or
 * by hooks go to plan.runs.
 */
#include "engine/agent/calls/call_preparation.h"

#include "engine/agent/calls/call_hooks.h"
#include "engine/agent/calls/call_targets.h"
#include "engine/agent/calls/input_repair.h"
#include "engine/base/json/json_shape.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_error.h"
#include "engine/tools/toolbox.h"

namespace tarv::toolCalls {
namespace {

// A longer reason from the check is not cut; the model gets the general message about a failed
// check instead.
constexpr std::size_t longestReason = 4096;
// A rewrite of exactly 1048576 bytes still passes; one byte more blocks the call.
constexpr std::size_t longestArguments = 1u << 20;

// A conversation holds only objects, whatever the model wrote.
std::string rejectUnreadable(ToolCall& call) {
  if (text::trim(call.arguments).empty() && call.usable()) call.arguments = "{}";
  auto error = conversation::argumentError(call.name, call.arguments);
  if (!error) return {};
  // A state set earlier is kept. Otherwise [1] is marked as JSON that is no object, and {"a": as
  // malformed, which the failure title later tells apart.
  if (call.usable()) {
    const bool json = json::parse(call.arguments).has_value();
    call.argumentsState = json ? ArgumentsState::nonObjectJson : ArgumentsState::malformedJson;
  }
  // Comes last, because the error and the state are both worked out from the original text.
  call.arguments = "{}";
  return std::move(*error);
}

std::string blocked(const ToolCall& call, std::string_view message, std::string_view suggestion) {
  return conversation::formatToolError(
      {.toolName = call.name, .message = std::string(message), .suggestion = std::string(suggestion)});
}

// What the host's check says of the call: the result of one that it blocks. It may change its arguments. An
// answer that makes no sense blocks the call as well.
std::string askCheck(ToolCall& call, const TurnHost& host, const CancelToken& cancel) {
  using Verdict = ToolCheckAnswer::Verdict;
  // An empty string means that nothing blocks the call, so a cancelled turn adds no answer here.
  if (cancel.cancelled()) return {};
  const Result<ToolCheckAnswer> answer = host.tools.checkCall(call);
  if (answer && answer->verdict == Verdict::proceed) return {};
  const bool blocks = answer && answer->verdict == Verdict::block;
  log::trace("hooks", "event=pre_tool_use call={} tool={} answer={}", call.id, call.name,
             !answer  ? errorName(answer.error())
             : blocks ? "block"
                      : "rewrite");
  if (blocks && text::isValidUtf8Bounded(answer->text, longestReason)) {
    return blocked(
        call, answer->text,
        "Do not retry the same tool call unchanged. Adjust the request or use an allowed alternative.");
  }
  // Reached by a failed check, a block whose reason is unusable, and a rewrite. Only a rewrite of
  // allowed size with readable arguments gets past this test.
  if (!answer || blocks || answer->text.size() > longestArguments ||
      conversation::argumentError(call.name, answer->text)) {
    return blocked(call, "Tool use was blocked because a pre-execution lifecycle check failed.",
                   "Do not retry unchanged. Adjust the request or try a safer alternative.");
  }
  call.arguments = answer->text;
  return {};
}

}  // namespace

// Without a call the id and name stay empty, which lets prepare share one context among all
// repairs.
ToolContext readingContext(const TurnHost& host, const ToolCall& call) {
  ToolContext context;
  context.callId = call.id;
  context.toolName = call.name;
  context.workspaceRoot = host.tools.workspace();
  context.tools = host.tools.offered();
  return context;
}

std::vector<PlannedCall> prepare(std::vector<ToolCall> calls, const TurnHost& host, std::string_view model,
                                 const CancelToken& cancel) {
  ToolContext context = readingContext(host);
  std::vector<PlannedCall> planned;
  planned.reserve(calls.size());
  for (ToolCall& call : calls) {
    if (log::scopeEnabled("tool")) {
      log::trace("tool", "event=returned_tool_call call={} tool={} bytes={} arguments={}", call.id, call.name,
                 call.arguments.size(), json::previewShape(call.arguments));
    }
    // Looked up by the name the model wrote, since repair works on the outer arguments; the inner
    // tool replaces it below.
    PlannedCall plan{.tool = ToolDef::find(host.tools.offered(), call.name)};
    // Calls that the provider runs itself are not repaired, rejected, checked or shown to hooks.
    if (!call.providerExecuted) {
      // Repair goes first, so that arguments it can mend are not rejected.
      if (plan.tool) toolInput::repair(call, *plan.tool, context, model);
      if (auto error = rejectUnreadable(call); !error.empty())
        plan.answer = CallOutcome::notRun(std::move(error));
    }
    plan.runs = toolbox::unwrapRunCall(call);
    const ToolDef* inner = ToolDef::find(host.tools.offered(), plan.runs.name);
    if (inner)
      plan.tool = inner;
    else
      plan.runs = call;  // the toolbox knows what to say of it
    if (!call.providerExecuted && !plan.answer) {
      if (auto block = askCheck(plan.runs, host, cancel); !block.empty())
        plan.answer = CallOutcome::notRun(std::move(block));
    }
    // Hooks come after the host's check and so see the arguments as it rewrote them.
    if (!call.providerExecuted && !plan.answer) askHooks(plan, host, cancel);
    plan.call = std::move(call);
    // Targets are taken last, because the check and the hooks may have changed the arguments. From
    // here on only plan.call is valid, as call was moved from.
    if (!plan.call.providerExecuted) plan.targets = targetsOf(plan, host.tools.workspace());
    planned.push_back(std::move(plan));
  }
  return planned;
}

}  // namespace tarv::toolCalls
