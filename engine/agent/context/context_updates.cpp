/*
 * Decides when the conversation needs a note that the runtime context has changed. The constructor
 * goes back through the history for two things, the baseline that the instructions hold and the
 * last update sent against it. From then on next() compares the current blocks with both and
 * remembers what it hands out.
 */
#include "engine/agent/context/context_updates.h"

#include <ranges>

#include "engine/compaction/state.h"

namespace tarv {
namespace {

constexpr std::string_view opening = "<tarv-context-update>";
constexpr std::string_view head =
    "\nThe runtime context changed during this session. These blocks replace the turn context and runtime "
    "notes in the instructions above, and any earlier update:\n";

std::string buildBlock(const std::vector<std::string>& blocks) {
  std::string text(opening);
  text += head;
  for (const std::string& block : blocks) text.append("\n").append(block).append("\n");
  return text + "</tarv-context-update>";
}

}  // namespace

// Every turn holds the baseline, but only the one that noticed a change holds the update, which may be long
// ago.
ContextUpdates::ContextUpdates(std::span<const ConversationFrame> history) {
  for (const ConversationFrame& frame : history | std::views::reverse) {
    const TurnRecord* turn = recordOf(frame);
    if (!turn) {  // what was told before it is out of the model's sight
      const auto state = compaction::parseState(std::get<CompactedSummary>(frame).summary);
      if (state && baseline_.empty()) baseline_ = state->runtimeContext;
      return;
    }
    // An older turn under another baseline: its updates corrected other instructions and no longer
    // count.
    if (turn->runtimeContext && !baseline_.empty() && *turn->runtimeContext != baseline_) return;
    if (turn->runtimeContext) baseline_ = *turn->runtimeContext;
    const auto update = std::ranges::find_if(turn->contextNotes | std::views::reverse,
                                             [](const auto& note) { return note.text.starts_with(opening); });
    if (lastUpdate_.empty() && update != turn->contextNotes.rend()) lastUpdate_ = update->text;
    if (!lastUpdate_.empty() && !baseline_.empty()) return;
  }
}

std::optional<std::string> ContextUpdates::next(const std::vector<std::string>& blocks) {
  if (baseline_.empty()) baseline_ = blocks;
  // Equal to the baseline is enough only while no update was sent. After A, then B, a return to A
  // needs a note, or the model would go on believing B.
  if (lastUpdate_.empty() && blocks == baseline_) return std::nullopt;
  std::string update = buildBlock(blocks);
  if (update == lastUpdate_) return std::nullopt;
  lastUpdate_ = update;
  return update;
}

}  // namespace tarv
