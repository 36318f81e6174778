/*
 * Turns the record of a turn into messages for a model. appendExecutionMessages walks the steps
 * and merges in context notes and steering by the number of steps they came after; the small
 * builders above it decide role, wrapping and escaping. Notes pass through append, which may write
 * them into an earlier message instead of adding one.
 */
#include "engine/conversation/history_messages.h"

#include "engine/base/text/text.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::conversation {
ModelMessage toolMessage(const ToolResult& result) {
  return {.role = Role::tool,
          .text = conversation::escapeTagOpeners(result.output),
          .callId = result.callId,
          .toolName = result.toolName,
          .isError = result.failed,
          .truncated = result.truncated,
          .hasToolResult = !result.images.empty(),
          .resultImages = result.images,
          .imageHandle = result.imageHandle};
}

ModelMessage promptMessage(const UserInput& input, std::string_view text) {
  // Text from any other sender is escaped, so that it can't open one of the engine's tags.
  const bool user = input.sender == Sender::user;
  return {.role = Role::user,
          .origin = MessageOrigin::turnPrompt,
          .sealed = input.sender == Sender::child,
          .text = user ? std::string(text) : conversation::escapeTagOpeners(text),
          .images = input.images};
}

ModelMessage steeringMessage(const SteeringEntry& entry) {
  if (entry.sender != Sender::user) {
    const bool parent = entry.sender == Sender::parent;
    return {.role = Role::user,
            .sealed = !parent,
            .steering = true,
            .text = steering::wrap(parent ? SteeringSource::parent : SteeringSource::mailbox, entry.text)};
  }
  // The engine's own words to a model whose answer was cut off.
  constexpr std::string_view opening = "<tarv_recovery_prompt>\n";
  constexpr std::string_view closing = "\n</tarv_recovery_prompt>";
  // The length check keeps the two tags from sharing their line break. Without it such a text
  // would pass both tests and the subtraction below would wrap around.
  const std::size_t tags = opening.size() + closing.size();
  if (entry.text.size() >= tags && entry.text.starts_with(opening) && entry.text.ends_with(closing))
    return {.role = Role::user, .text = entry.text.substr(opening.size(), entry.text.size() - tags)};
  // Text that already counts as wrapped input is marked as plain, not as the user's.
  const bool wrapped = conversation::isWrappedInput(entry.text).has_value();
  return {.role = Role::user,
          .steering = true,
          .text = steering::wrap(wrapped ? SteeringSource::plain : SteeringSource::user, entry.text)};
}

void append(Conversation& messages, ModelMessage message) {
  if (!message.injected) return messages.push_back(std::move(message));
  const auto isSealed = [&](std::size_t at) {
    return messages[at].role == Role::user && messages[at].sealed;
  };
  // Sealed user messages at the end are skipped in search of a tool result. After tool, sealed,
  // sealed the note goes into the tool message.
  std::size_t target = messages.size();
  while (target > 0 && isSealed(target - 1)) --target;
  // If there is no tool result behind them, the search is undone. After user, sealed the last
  // message is sealed and takes nothing, so the note becomes a message of its own.
  if (target == 0 || messages[target - 1].role != Role::tool) target = messages.size();
  const bool takes = target > 0 && (messages[target - 1].role == Role::tool ||
                                    (messages[target - 1].role == Role::user && !isSealed(target - 1)));
  if (!takes) return messages.push_back({.role = Role::user, .text = std::move(message.text)});
  ModelMessage whole = messages[target - 1];
  if (!whole.text.empty()) whole.text += "\n\n";
  whole.text += message.text;
  messages.replace(target - 1, std::move(whole));
}

// Both lists are walked once and must be ordered by afterSteps: an entry with a higher number
// holds back those behind it.
void appendExecutionMessages(Conversation& messages, const TurnRecord& turn) {
  auto steering = turn.steering.begin();
  auto note = turn.contextNotes.begin();
  for (std::size_t step = 0;; ++step) {
    // One round more than there are steps: it adds whatever is left, even entries whose afterSteps
    // is beyond the last step.
    const bool last = step == turn.steps.size();
    // Notes go before steering, so that append doesn't find a steering message where the step's
    // results should be.
    for (; note != turn.contextNotes.end() && (last || note->afterSteps <= step); ++note)
      append(messages, {.role = Role::user, .injected = true, .text = note->text});
    for (; steering != turn.steering.end() && (last || steering->afterSteps <= step); ++steering) {
      if (steering->assistantPrefix && !steering->assistantPrefix->empty())
        messages.push_back({.role = Role::assistant, .text = *steering->assistantPrefix});
      messages.push_back(steeringMessage(*steering));
    }
    if (last) return;

    const ModelStep& done = turn.steps[step];
    if (!done.calls.empty() || done.assistant || done.replay)
      messages.push_back({.role = Role::assistant,
                          .text = done.assistant.value_or(""),
                          .calls = done.calls,
                          .replay = done.replay});
    for (const ToolResult& result : done.results) messages.push_back(toolMessage(result));
    // Feedback waits for the last result, as a user message must not stand between the results of
    // one step.
    for (const ToolResult& result : done.results) {
      for (const std::string& text : result.permissionFeedback)
        messages.push_back({.role = Role::user, .text = text});
    }
  }
}

}  // namespace tarv::conversation
