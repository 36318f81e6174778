/*
 * Flattens the turns of a conversation into a prompt and one ordered list of parts. A turn's
 * steps, context notes and steering messages are kept in separate lists, and addWork merges them
 * by the number of steps that came before. The final answer, or the marks of an interruption, go
 * on the end. Frames without a turn record are skipped.
 */
#include "engine/compaction/notes/turn_input.h"

namespace tarv::compaction {
namespace {

using Kind = TurnPart::Kind;

void addStep(std::vector<TurnPart>& parts, const ModelStep& step) {
  if (step.assistant && !step.assistant->empty()) parts.push_back({Kind::answer, *step.assistant});
  for (const ToolCall& call : step.calls) parts.push_back({Kind::call, call.arguments, call.id, call.name});
  for (const ToolResult& result : step.results) {
    // The handle is passed on only when the output doesn't name it, so that a reader of the part
    // isn't told twice.
    const std::string& saved = result.outputHandle;
    const bool named = saved.empty() || result.output.contains(saved);
    parts.push_back(
        {Kind::result, result.output, result.callId, result.toolName, named ? "" : saved, result.failed});
  }
  for (const ToolResult& result : step.results) {
    for (const std::string& text : result.permissionFeedback)
      parts.push_back({Kind::engine, "Permission feedback: " + text});
  }
}

// All that happened between the prompt and the final answer, in its order.
void addWork(std::vector<TurnPart>& parts, const TurnRecord& turn) {
  // Both iterators only move forward, so each list must be sorted by afterSteps. An entry with
  // afterSteps 2 lands after steps[0] and steps[1] and before steps[2]; the extra round past the
  // last step takes whatever is left.
  auto note = turn.contextNotes.begin();
  auto said = turn.steering.begin();
  for (std::size_t step = 0;; ++step) {
    const bool last = step == turn.steps.size();
    for (; note != turn.contextNotes.end() && (last || note->afterSteps <= step); ++note)
      parts.push_back({Kind::engine, note->text});
    for (; said != turn.steering.end() && (last || said->afterSteps <= step); ++said) {
      if (said->assistantPrefix && !said->assistantPrefix->empty())
        parts.push_back({Kind::answer, *said->assistantPrefix});
      // These arrive as steering but aren't the user's words, and as Kind::added they would be
      // counted among the user's messages.
      const bool engine = said->sender == Sender::child || said->text.starts_with("<tarv_recovery_prompt>");
      parts.push_back({engine ? Kind::engine : Kind::added, said->text});
    }
    if (last) return;
    addStep(parts, turn.steps[step]);
  }
}

void addEnd(std::vector<TurnPart>& parts, const InterruptedTurn& turn) {
  if (turn.assistant && !turn.assistant->empty()) parts.push_back({Kind::answer, *turn.assistant});
  // The open call gets a failed result of its own, so that it is paired like a finished one.
  if (turn.call) {
    parts.push_back({Kind::call, turn.call->arguments, turn.call->id, turn.call->name});
    parts.push_back({Kind::result, "aborted by user", turn.call->id, turn.call->name, {}, true});
  }
  parts.push_back({Kind::engine, "The turn ended before completion."});
}

}  // namespace

std::vector<TurnInput> readTurns(std::span<const ConversationFrame> frames) {
  std::vector<TurnInput> turns;
  for (const ConversationFrame& frame : frames) {
    const TurnRecord* record = recordOf(frame);
    if (!record) continue;
    TurnInput& turn = turns.emplace_back(TurnInput{.user = inputOf(frame)->text});
    addWork(turn.parts, *record);
    if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) {
      if (!answered->assistant.empty()) turn.parts.push_back({Kind::answer, answered->assistant});
    } else {
      addEnd(turn.parts, std::get<InterruptedTurn>(frame));
    }
  }
  return turns;
}

}  // namespace tarv::compaction
