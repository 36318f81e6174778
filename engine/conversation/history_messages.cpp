#include "engine/conversation/history_messages.h"

#include <fmt/format.h>

#include "engine/base/text.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::history {
namespace {

constexpr std::string_view cutOff = "The previous response ended before completion.";
constexpr std::string_view turnAborted =
    "<turn_aborted>\nThe previous turn ended before completion. Any tools or commands may have partially "
    "executed. Do not continue this request unless the user explicitly asks to continue.\n</turn_aborted>";
constexpr std::size_t longestHandle = 128;

const InterruptedTurn* interrupted(const ConversationFrame& frame) {
  return std::get_if<InterruptedTurn>(&frame);
}

const UserInput* inputOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->user;
  const InterruptedTurn* turn = interrupted(frame);
  return turn ? &turn->user : nullptr;
}

// A turn that went on after a crash is stored with this note in place of a prompt.
bool isResumed(const ConversationFrame& frame) {
  const UserInput* input = inputOf(frame);
  return input && input->text == resumeNote::unfinished;
}

bool ranNothing(const InterruptedTurn& turn) {
  return !turn.call && turn.completedTools.empty() && turn.turn.steps.empty();
}

bool isIdleResume(const ConversationFrame& frame) {
  const InterruptedTurn* turn = interrupted(frame);
  return turn && ranNothing(*turn) && isResumed(frame);
}

std::string interruptedReply(const InterruptedTurn& turn) {
  std::string text = turn.assistant.value_or("");
  if (turn.completedTools.empty()) return text;
  if (!text.empty()) text += "\n\n";
  const std::size_t count = turn.completedTools.size();
  return text + fmt::format("Interrupted by user after completing {} tool call{}: {}", count,
                            count == 1 ? "" : "s", fmt::join(turn.completedTools, ", "));
}

void appendOpenCall(Conversation& messages, const InterruptedTurn& turn) {
  std::string result = "aborted by user";
  const bool saved = turn.command && turn.command->replay && !turn.command->replay->handle.empty();
  if (saved && turn.command->replay->handle.size() <= longestHandle) {
    result += fmt::format(
        "\n<command_output_handle>{}</command_output_handle>\nFull captured command output is available "
        "through read_tool_result with this handle.",
        turn.command->replay->handle);
  }
  messages.push_back({.role = Role::assistant, .text = interruptedReply(turn), .calls = {*turn.call}});
  messages.push_back({.role = Role::tool,
                      .text = std::move(result),
                      .callId = turn.call->id,
                      .toolName = turn.call->name,
                      .isError = true});
}

void appendInterruption(Conversation& messages, const InterruptedTurn& turn, bool goesOn) {
  const std::string reply = turn.assistant.value_or("");
  if (turn.call) {
    appendOpenCall(messages, turn);
  } else if (goesOn) {
    if (!reply.empty()) messages.push_back({.role = Role::assistant, .text = reply});
  } else {
    std::string text = interruptedReply(turn);
    if (turn.completedTools.empty()) {
      if (!text.empty()) text += "\n\n";
      text += cutOff;
    }
    messages.push_back({.role = Role::assistant, .text = std::move(text)});
  }
  if (!goesOn) messages.push_back({.role = Role::user, .text = std::string(turnAborted)});
}

void appendSummary(Conversation& messages, const CompactedSummary& frame) {
  messages.push_back(
      {.role = Role::user,
       .origin = MessageOrigin::summary,
       .text = fmt::format(
           "This session is being continued from earlier compacted context. The summary below covers the "
           "earlier portion of the conversation.\n\n{}\n\nRecent conversation turns are preserved "
           "verbatim.\nContinue the conversation from where it left off without asking the user to repeat "
           "context. Resume directly.",
           frame.summary)});
}

void appendInput(Conversation& messages, const UserInput& input, const TurnRecord& turn,
                 std::string_view text) {
  messages.push_back({.role = Role::user,
                      .origin = MessageOrigin::turnPrompt,
                      .text = std::string(text),
                      .images = input.images,
                      .effortChange = turn.effortUpdate});
}

}  // namespace

std::span<const ConversationFrame> withoutIdleResumes(std::span<const ConversationFrame> frames) {
  while (!frames.empty() && isIdleResume(frames.back())) frames = frames.first(frames.size() - 1);
  return frames;
}

std::string_view resumePrompt(std::span<const ConversationFrame> frames) {
  frames = withoutIdleResumes(frames);
  const InterruptedTurn* turn = frames.empty() ? nullptr : interrupted(frames.back());
  return turn && !ranNothing(*turn) ? resumeNote::unfinished : resumeNote::unanswered;
}

ModelMessage toolMessage(const ToolResult& result) {
  return {.role = Role::tool,
          .text = text::escapeTagOpeners(result.output),
          .callId = result.callId,
          .toolName = result.toolName,
          .isError = result.failed,
          .truncated = result.truncated,
          .hasToolResult = !result.images.empty(),
          .resultImages = result.images,
          .imageHandle = result.imageHandle};
}

ModelMessage steeringMessage(const SteeringEntry& entry) {
  constexpr SteeringSource sources[] = {SteeringSource::user, SteeringSource::parent,
                                        SteeringSource::mailbox};
  const SteeringSource source = agents::isWrappedInput(entry.text)
                                    ? SteeringSource::plain
                                    : sources[static_cast<std::size_t>(entry.sender)];
  return {.role = Role::user,
          .sealed = entry.sender == Sender::child,
          .steering = true,
          .text = steering::wrap(source, entry.text)};
}

void append(Conversation& messages, ModelMessage message) {
  if (!message.injected) return messages.push_back(std::move(message));
  const auto isSealed = [&](std::size_t at) {
    return messages[at].role == Role::user && messages[at].sealed;
  };
  std::size_t target = messages.size();
  while (target > 0 && isSealed(target - 1)) --target;
  if (target == 0 || messages[target - 1].role != Role::tool) target = messages.size();
  const bool takes = target > 0 && (messages[target - 1].role == Role::tool ||
                                    (messages[target - 1].role == Role::user && !isSealed(target - 1)));
  if (!takes) return messages.push_back({.role = Role::user, .text = std::move(message.text)});
  ModelMessage whole = messages[target - 1];
  if (!whole.text.empty()) whole.text += "\n\n";
  whole.text += message.text;
  messages.replace(target - 1, std::move(whole));
}

void appendExecutionMessages(Conversation& messages, const TurnRecord& turn) {
  auto steering = turn.steering.begin();
  auto note = turn.contextNotes.begin();
  for (std::size_t step = 0;; ++step) {
    const bool last = step == turn.steps.size();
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
    for (const ToolResult& result : done.results) {
      for (const std::string& text : result.permissionFeedback)
        messages.push_back({.role = Role::user, .text = text});
    }
  }
}

void appendFrameMessages(Conversation& messages, std::span<const ConversationFrame> frames, bool resuming) {
  for (std::size_t at = 0; at < frames.size(); ++at) {
    const ConversationFrame& frame = frames[at];
    if (const auto* summary = std::get_if<CompactedSummary>(&frame)) {
      appendSummary(messages, *summary);
      continue;
    }
    const bool last = at + 1 == frames.size();
    const bool goesOn = last ? resuming : isResumed(frames[at + 1]);
    if (!last && goesOn && isIdleResume(frame)) continue;  // the engine stopped again before any work

    const std::string_view text =
        isResumed(frame) ? resumePrompt(frames.first(at)) : std::string_view(inputOf(frame)->text);
    if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) {
      appendInput(messages, answered->user, answered->turn, text);
      appendExecutionMessages(messages, answered->turn);
      if (!answered->assistant.empty() || answered->replay)
        messages.push_back(
            {.role = Role::assistant, .text = answered->assistant, .replay = answered->replay});
    } else {
      const auto& turn = std::get<InterruptedTurn>(frame);
      appendInput(messages, turn.user, turn.turn, text);
      appendExecutionMessages(messages, turn.turn);
      appendInterruption(messages, turn, goesOn);
    }
  }
}

}  // namespace tarv::history
