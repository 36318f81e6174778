/*
 * Sends a stored turn to the client again as a series of updates: the user's input, then the
 * model's steps with their calls and results, then the answer or how the turn broke off. Messages
 * sent to steer the turn are put back between the steps where they came in. Texts that the engine
 * wrote in the user's place are left out or replaced by a short line. An update that fails to send
 * ends the replay, and the error goes to the caller.
 */
#include "engine/acp/updates/turn_replay.h"

#include <fmt/format.h>

#include "engine/acp/updates/update_texts.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/conversation/images.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::acp {
namespace {

constexpr std::string_view resuming = "Resuming the interrupted request";

// Texts that the engine gave the model in the user's place.
bool isEnginesOwn(const SteeringEntry& entry) {
  const std::string_view text = entry.text;
  const auto opens = [&](std::string_view first) { return text.starts_with(first); };
  return entry.sender != Sender::user || opens(conversation::subagentReport) ||
         opens(conversation::subagentMessage) || opens(conversation::monitorMessage) ||
         opens(conversation::monitorOutput) ||
         (opens("<tarv_recovery_prompt>\n") && text.ends_with("\n</tarv_recovery_prompt>"));
}

std::string_view endOf(const InterruptedTurn& turn) {
  // Asked first, so a turn marked both stopped and failed is told as stopped.
  if (turn.stopped) return "tarv stopped before this turn finished";
  return turn.failed ? "Failed" : "Cancelled";
}

}  // namespace

Result<> TurnReplay::send(const ConversationFrame& frame) {
  if (const auto* turn = std::get_if<AnsweredTurn>(&frame)) {
    TRY(sendInput(turn->user));
    TRY(sendExecution(turn->turn));
    return sendAgentText(turn->assistant);
  }
  const auto* turn = std::get_if<InterruptedTurn>(&frame);
  // Other frames, such as a summary, send nothing and still count as a success.
  if (!turn) return {};
  TRY(sendInput(turn->user));
  TRY(sendExecution(turn->turn));
  if (turn->assistant) TRY(sendAgentText(*turn->assistant));
  if (turn->call) {
    // The call never got a result. A failed one is made up here, with the reason as its output, so
    // that the client does not show the call as pending for ever.
    const ToolResult cutOff{.callId = turn->call->id, .output = std::string(endOf(*turn)), .failed = true};
    TRY(sendCall(*turn->call, &cutOff));
  }
  return sendAgentText(endOf(*turn));
}

Result<> TurnReplay::sendInput(const UserInput& input) {
  // Must come before the check of the sender, so that the note of resumption is told whoever is
  // named as its sender.
  if (input.text == resumeNote::unfinished) return sendAgentText(resuming);
  if (input.sender != Sender::user) return {};
  // Text and images share one id, which makes them one message for the client.
  const std::string messageId = newMessageId();
  if (!input.text.empty()) TRY(updates_.send(updates::userText(messageId, input.text), messageId));
  for (const ImageEntry& image : input.images) {
    const auto loaded = images::loadImage(image, {});
    if (!loaded)
      log::trace("acp", "event=image_not_replayed image={} error={}", image.id, errorName(loaded.error()));
    // An image that cannot be loaded becomes a line of text in its place and does not stop the
    // replay.
    TRY(updates_.send(loaded ? updates::userImage(messageId, *loaded)
                             : updates::userText(messageId, fmt::format("Image #{} unavailable", image.id)),
                      messageId));
  }
  return {};
}

Result<> TurnReplay::sendExecution(const TurnRecord& turn) {
  auto steering = turn.steering.begin();
  // Steering must be sorted by afterSteps, as the loop stops at the first entry that is not due.
  // The iterator is shared by all calls and just moves forward, so no entry is sent twice.
  const auto sendSteeringUpTo = [&](std::size_t steps) -> Result<> {
    for (; steering != turn.steering.end() && steering->afterSteps <= steps; ++steering)
      TRY(sendSteering(*steering));
    return {};
  };
  TRY(sendSteeringUpTo(0));
  for (std::size_t step = 0; step < turn.steps.size(); ++step) {
    const ModelStep& now = turn.steps[step];
    if (now.assistant) TRY(sendAgentText(*now.assistant));
    // Each result goes to one call at most. If two calls have the same id, the first takes the
    // first result and the second the next.
    std::vector<const ToolResult*> unclaimed;
    for (const ToolResult& result : now.results) unclaimed.push_back(&result);
    for (const ToolCall& call : now.calls) {
      const auto own =
          std::ranges::find(unclaimed, call.id, [](const ToolResult* one) { return one->callId; });
      const ToolResult* result = own == unclaimed.end() ? nullptr : *own;
      if (result) unclaimed.erase(own);
      TRY(sendCall(call, result));
    }
    // Results that no call claimed are still shown, under a call made up from their own id and
    // tool name with empty arguments.
    for (const ToolResult* result : unclaimed)
      TRY(sendCall({.id = result->callId, .name = result->toolName, .arguments = "{}"}, result));
    TRY(sendSteeringUpTo(step + 1));
  }
  // Sends what is left, such as an entry marked for after step 9 in a turn of two steps.
  return sendSteeringUpTo(SIZE_MAX);
}

Result<> TurnReplay::sendSteering(const SteeringEntry& entry) {
  // What the model had said before the message came in is shown even if the message itself is not.
  if (entry.assistantPrefix) TRY(sendAgentText(*entry.assistantPrefix));
  if (entry.text == "Resuming from unexpected session interruption.") return sendAgentText(resuming);
  if (isEnginesOwn(entry)) return {};
  // The request that brought the message is long answered, so the JSON text null stands for its
  // id.
  return updates_.send(updates::steering(newMessageId(), entry.text, "null", {}));
}

Result<> TurnReplay::sendCall(const ToolCall& call, const ToolResult* result) {
  const ToolCallView view = viewer_.view(call, result);
  // Runs before the call is sent, so the receiver can learn of the missing title first. The view
  // is const: this call goes out with the title it has.
  if (!view.unknownHandle.empty() && onUnknownHandle) onUnknownHandle(call, view);
  TRY(updates_.send(updates::toolCall(view)));
  if (!result) return {};
  // The announcement shows a call as pending, even one that ended long ago; its outcome follows in
  // this second update. The file is lent from `view`, which lives until the send is done.
  return updates_.send(updates::toolCallChange({.id = view.id,
                                                .status = view.status,
                                                .text = view.content,
                                                .file = view.file ? &*view.file : nullptr,
                                                .workspace = viewer_.workspace()}));
}

Result<> TurnReplay::sendAgentText(std::string_view text) {
  // Each text gets a fresh id and so is a message of its own.
  return text.empty() ? Result<>() : updates_.send(updates::agentText(newMessageId(), text));
}

}  // namespace tarv::acp
