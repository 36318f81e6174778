/*
 * Fires the user's hooks at fixed points of a turn and translates their outcomes for the rest of
 * the engine. The functions that ask use the outcome: a prompt or a compaction can be refused, and
 * a turn that is about to end can be kept going. Those that tell ignore it. Each does nothing when
 * the host has no hooks.
 */
#include "engine/agent/turn/turn_hooks.h"

#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/hooks/hook_context.h"

namespace tarv::turn {
namespace {

using hooks::jsonField;
using hooks::Outcome;
using hooks::textField;

// Goes into the JSON without quotes, so a hook can tell an unknown count (null) from a count of 0.
std::string numberOrNull(const std::optional<std::uint64_t>& number) {
  return number ? std::to_string(*number) : "null";
}

// "A hook blocked this prompt: no secrets"
std::string refusalOf(const Outcome& outcome, std::string_view thing, std::string_view what) {
  const std::string reason =
      text::sanitized(outcome.reason && !outcome.reason->empty() ? *outcome.reason : "no reason given");
  // `thing` begins the sentence and `what` stands inside it, hence "Prompt" and "prompt" from the
  // same caller.
  return outcome.decidedByChange() ? fmt::format("{} stopped: {}", thing, reason)
                                   : fmt::format("A hook blocked this {}: {}", what, reason);
}

std::string_view triggerOf(const TurnState& turn) {
  return turn.runs() ? "auto" : "manual";
}

}  // namespace

PromptWord askPromptHooks(const TurnHost& host, UserInput& prompt, const CancelToken& cancel) {
  constexpr HookEvent event = HookEvent::userPromptSubmit;
  if (!host.hooks) return {};
  // Notes are taken before the sender is checked, so they reach the model also with a prompt that
  // fires no hook.
  PromptWord word{.context = host.hooks->takeNotes()};
  if (prompt.sender != Sender::user || !host.hooks->listens(event)) return word;
  const Outcome outcome = host.hooks->fire(event, "", {textField("prompt", prompt.text)}, cancel);
  if (outcome.decision == hooks::Decision::deny) return {.refusal = refusalOf(outcome, "Prompt", "prompt")};
  if (outcome.stop) {
    return {.refusal = "A hook blocked this prompt: " +
                       text::sanitized(outcome.stop->empty() ? "no reason given" : *outcome.stop)};
  }
  // The caller's prompt itself is changed, so whatever reads it later sees the hook's text, even
  // an empty one.
  if (outcome.input) prompt.text = *outcome.input;
  if (outcome.context) {
    const std::string block = hooks::contextBlock(event, *outcome.context);
    // The hook's own context goes first: block "A" and notes "B" become "A", a blank line, then
    // "B".
    word.context = word.context.empty() ? block : block + "\n\n" + word.context;
  }
  return word;
}

void tellRequestHooks(const TurnState& turn) {
  HookContext* context = turn.host.hooks;
  if (!context || !context->listens(HookEvent::preModelRequest)) return;
  context->fire(HookEvent::preModelRequest, "",
                {textField("model", turn.options.model.model),
                 jsonField("message_count", std::to_string(turn.messages.size()))},
                turn.cancel);
}

void tellReplyHooks(const TurnState& turn, const ModelCallRecord& call) {
  HookContext* context = turn.host.hooks;
  if (!context || !context->listens(HookEvent::postModelRequest)) return;
  // Any outcome other than completed is told as failed.
  const bool completed = call.outcome == ModelCallRecord::Outcome::completed;
  context->fire(HookEvent::postModelRequest, "",
                {textField("model", call.model), textField("outcome", completed ? "completed" : "failed"),
                 jsonField("input_tokens", numberOrNull(call.inputTokens)),
                 jsonField("output_tokens", numberOrNull(call.outputTokens))},
                turn.cancel);
}

std::optional<std::string> askStopHooks(const TurnState& turn, std::string_view answer, unsigned asked) {
  constexpr unsigned most = 3;
  HookContext* context = turn.host.hooks;
  // Ends the asking after three rounds: with `asked` at 0, 1 or 2 the hooks are fired, at 3 the
  // turn may end whatever they want. The caller has to count up, or hooks could hold the turn
  // forever.
  if (!context || asked >= most) return std::nullopt;
  const HookEvent event = context->isSubagent() ? HookEvent::subagentStop : HookEvent::stop;
  if (!context->listens(event)) return std::nullopt;
  const Outcome outcome =
      context->fire(event, "",
                    {jsonField("stop_hook_active", asked > 0 ? "true" : "false"),
                     textField("last_assistant_message", answer.empty() ? "Done." : answer)},
                    turn.cancel);
  if (!outcome.goOn) return std::nullopt;
  return hooks::contextBlock(event, *outcome.goOn);
}

// Nobody waits for them: the user has waited long enough, and the hooks may take as long as they like.
void tellEndHooks(const TurnState& turn, const Ending& ending) {
  HookContext* context = turn.host.hooks;
  if (!context || ending.end == TurnEnd::completed) return;
  if (ending.end == TurnEnd::interrupted) return context->fireInBackground(HookEvent::interrupt, "", {});
  // The message comes first, then the name of the error, then an empty text. A turn that failed
  // only when it was committed has an error but no message, so its hook gets the name.
  const std::string_view error =
      !ending.message.empty() || !ending.error ? std::string_view(ending.message) : errorName(*ending.error);
  context->fireInBackground(HookEvent::stopFailure, "",
                            {textField("error", error), jsonField("status", std::to_string(ending.status))});
}

Result<std::string> askCompactionHooks(const TurnState& turn) {
  constexpr HookEvent event = HookEvent::preCompact;
  HookContext* context = turn.host.hooks;
  const std::string trigger(triggerOf(turn));
  if (!context || !context->listens(event, trigger)) return "";
  const Outcome outcome = context->fire(
      event, trigger, {textField("trigger", trigger), jsonField("custom_instructions", "null")}, turn.cancel);
  // Anything but a denial lets the compaction go on; no added context is an empty string.
  if (outcome.decision != hooks::Decision::deny) return outcome.context.value_or("");
  // After a cancel the refusal is not shown, but the error goes back to the caller all the same.
  if (!turn.cancel.cancelled()) context->tell(refusalOf(outcome, "Compaction", "compaction"), true);
  return fail(Error::CompactionBlockedByHook);
}

void tellCompactionHooks(const TurnState& turn, const CompactedSummary& summary) {
  HookContext* context = turn.host.hooks;
  const std::string trigger(triggerOf(turn));
  if (!context || !context->listens(HookEvent::postCompact, trigger)) return;
  context->fire(
      HookEvent::postCompact, trigger,
      {textField("trigger", trigger), jsonField("removed_turns", std::to_string(summary.removedTurns)),
       jsonField("summary_bytes", std::to_string(summary.summary.size()))},
      turn.cancel);
}

}  // namespace tarv::turn
