/*
 * Lets the user's hooks take part in tool calls at four points: before a call, after it, after a
 * whole batch, and when a refused call might be tried again. The entry points take the HookContext
 * from the host, fire an event with JSON or text fields, and turn the Outcome into changes of the
 * plan, of the result or of a HookWord. Without a context or a listening hook, nothing is fired.
 * The plan carries state between the phases: askHooks may change the arguments in plan.runs, and
 * the later events report them as changed.
 */
#include "engine/agent/calls/call_hooks.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/conversation/tool_error.h"
#include "engine/hooks/hook_context.h"
#include "engine/tools/toolbox.h"

namespace tarv::toolCalls {
namespace {

using hooks::Decision;
using hooks::Field;
using hooks::Outcome;

constexpr const char* changeIt =
    "Do not retry the same tool call unchanged. Adjust the request or use an allowed alternative.";

// Hooks get the input as raw JSON, so empty arguments must become an object first.
std::string inputOf(const ToolCall& call) {
  return call.arguments.empty() ? "{}" : call.arguments;
}

std::vector<Field> fieldsOf(const ToolCall& call) {
  return {hooks::textField("tool_name", call.name), hooks::jsonField("tool_input", inputOf(call)),
          hooks::textField("tool_use_id", call.id)};
}

// They judge the tool that will run, also one that the toolbox calls.
ToolCall asHooksSee(const PlannedCall& plan) {
  // Preparation leaves the toolbox call in plan.runs when the inner tool is not on offer, so it is
  // unwrapped here again.
  return toolbox::unwrapRunCall(plan.runs);
}

// Fields left empty mean that the hooks said nothing; askHooks relies on this when it tests stop
// for emptiness.
HookWord wordOf(const Outcome& outcome, HookEvent event, std::string_view tool) {
  HookWord word;
  if (outcome.context) word.context = hooks::contextBlock(event, *outcome.context, tool);
  if (outcome.stop) word.stop = hooks::endedTurnMessage(*outcome.stop);
  return word;
}

// The model reads the formatted error, while the label goes before the call's title for the user,
// as in "Denied: Using read_file".
CallOutcome blocked(const ToolCall& call, std::string message, std::string label) {
  return CallOutcome::notRun(
      conversation::formatToolError(
          {.toolName = call.name, .message = std::move(message), .suggestion = changeIt}),
      ToolOutcome::denied, std::move(label));
}

void tellBlocked(const ToolCall& call, const Outcome& outcome, HookContext& context) {
  const std::string reason = text::sanitized(outcome.reason.value_or(""));
  const std::string tool = text::sanitized(call.name);
  if (outcome.decidedByChange())
    return context.tell(fmt::format("Call to {} stopped: {}", tool, reason), true);
  // With an empty reason this reads "Hook x blocked shell.", and with the reason "no" it reads
  // "Hook x blocked shell: no".
  context.tell(
      fmt::format("Hook {} blocked {}{}{}", outcome.decidedBy, tool, reason.empty() ? "." : ": ", reason),
      true);
}

}  // namespace

void askHooks(PlannedCall& plan, const TurnHost& host, const CancelToken& cancel) {
  const ToolCall call = asHooksSee(plan);
  HookContext* context = host.hooks;
  if (!context || !context->listens(HookEvent::preToolUse, call.name)) return;
  const Outcome outcome = context->fire(HookEvent::preToolUse, call.name, fieldsOf(call), cancel);
  // What the hooks said during a cancelled turn is dropped, and the plan stays as it was.
  if (cancel.cancelled()) return;
  plan.hookWord = wordOf(outcome, HookEvent::preToolUse, call.name);
  // A stop outranks a denial, and both outrank changed input. The word is stored before this
  // choice, so context from a hook survives a denial too.
  if (!plan.hookWord.stop.empty()) {
    plan.answer = blocked(call, plan.hookWord.stop, "Stopped");
  } else if (outcome.decision == Decision::deny) {
    tellBlocked(call, outcome, *context);
    plan.answer = blocked(call, outcome.reasonOr("A hook blocked this call."), "Denied");
  } else {
    // plan.runs may still be the toolbox call, so the input is set through the toolbox and not
    // assigned directly.
    if (outcome.input) toolbox::setRunArguments(plan.runs, *outcome.input);
    context->advise(call.id, outcome.decision);
  }
}

void tellHooks(const PlannedCall& plan, CallOutcome& outcome, const TurnHost& host, std::size_t limit,
               const CancelToken& cancel) {
  HookContext* context = host.hooks;
  // A call that was cut off has no full result to show to hooks.
  if (!context || outcome.cutOff || cancel.cancelled()) return;
  const ToolCall call = asHooksSee(plan);
  ToolOutput& output = outcome.run.output;
  const HookEvent event = output.failed ? HookEvent::postToolUseFailure : HookEvent::postToolUse;
  if (!context->listens(event, call.name)) return;

  std::vector<Field> fields = fieldsOf(call);
  if (output.failed) {
    fields.push_back(hooks::textField("error", output.text));
    fields.push_back(hooks::jsonField("is_interrupt", "false"));
  } else {
    // Output that parses is handed over as JSON and anything else as a string: {"a":1} stays an
    // object, while "two words" becomes text.
    const bool json = json::parse(output.text).has_value();
    fields.push_back(json ? hooks::jsonField("tool_response", output.text)
                          : hooks::textField("tool_response", output.text));
  }
  const Outcome said = context->fire(event, call.name, std::move(fields), cancel);
  outcome.hookWord = wordOf(said, event, call.name);
  if (!said.output) return;
  if (said.output->size() > limit) {
    context->tell(fmt::format("Hook output for {} was cut to {} bytes, the tool result limit",
                              text::sanitized(call.name), limit),
                  false);
  }
  output.text = *said.output;
  // The display text belongs to the replaced output. If it stayed, finish could still show it to
  // the user beside the hook's text.
  outcome.run.displayText.clear();
}

HookWord tellHooksOfAll(std::span<const PlannedCall> calls, const TurnHost& host, const CancelToken& cancel) {
  HookContext* context = host.hooks;
  if (!context || calls.empty() || cancel.cancelled() || !context->listens(HookEvent::postToolBatch))
    return {};
  std::string all;
  json::JsonWriter out(all);
  out.beginArray();
  for (const PlannedCall& plan : calls) {
    const ToolCall call = asHooksSee(plan);
    // The arguments go in unquoted, so anything but an object is replaced by {}; broken text would
    // spoil the whole array.
    out.beginObject()
        .member("tool_name", call.name)
        .member("tool_use_id", call.id)
        .key("tool_input")
        .raw(json::parseObject(call.arguments) ? call.arguments : "{}")
        .endObject();
  }
  out.endArray();
  const Outcome outcome =
      context->fire(HookEvent::postToolBatch, "", {hooks::jsonField("tool_calls", std::move(all))}, cancel);
  // A batch belongs to no single tool, hence the empty name here and in the event.
  return wordOf(outcome, HookEvent::postToolBatch, "");
}

bool hooksAllowRetry(const ToolCall& made, std::string_view reason, const TurnHost& host,
                     const CancelToken& cancel) {
  HookContext* context = host.hooks;
  if (!context) return false;
  const ToolCall call = toolbox::unwrapRunCall(made);
  if (!context->listens(HookEvent::permissionDenied, call.name)) return false;
  // Needs the reason of the refusal as an extra field, so that a hook can judge whether a second
  // try makes sense.
  std::vector<Field> fields = fieldsOf(call);
  fields.push_back(hooks::textField("reason", reason));
  return context->fire(HookEvent::permissionDenied, call.name, std::move(fields), cancel).retry;
}

}  // namespace tarv::toolCalls
