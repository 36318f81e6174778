/*
 * Builds the messages and instructions that the model reads from the frames of a conversation.
 * readHistory does the work both for a turn that begins and, through rereadConversation, after a
 * compaction; the latter adds the running turn as the last frame.
 */
#include "engine/agent/turn/turn_history.h"

#include "engine/agent/model/effort.h"
#include "engine/agent/turn/tool_history.h"
#include "engine/agent/turn/tool_images.h"
#include "engine/compaction/request_history.h"

namespace tarv::turn {

Result<> readHistory(TurnState& turn, std::span<const ConversationFrame> frames, bool resuming,
                     bool withImages) {
  // Starts from nothing, so a second reading replaces the messages and does not double them.
  turn.messages = {};
  compaction::appendFrameMessages(turn.messages, frames, resuming);
  loadToolImages(turn);
  const bool images = withImages || !std::ranges::all_of(turn.messages, &std::vector<ImageEntry>::empty,
                                                         &ModelMessage::images);
  const TurnOptions& run = turn.options;
  if (images && turn.capabilities.images == ImageSupport::native)
    TRY(compaction::dropVisionExchanges(turn.messages, *run.provider, run.model));
  TRY(compaction::projectProviderReplays(turn.messages, *run.provider, run.model));
  rewriteOldCalls(turn.messages, turn.host.tools.offered());
  return {};
}

void setInstructions(TurnState& turn, std::string toolboxMenu) {
  const auto instruct = [&](const std::vector<std::string>& texts) {
    for (const std::string& text : texts) {
      if (!text.empty()) turn.instructions.push_back({.role = Role::system, .text = text});
    }
  };
  instruct(turn.context.baseline());
  instruct(turn.options.instructions);
  instruct({std::move(toolboxMenu)});
  // Only the last instruction carries the mark, so the cached prefix covers all of them.
  if (!turn.instructions.empty()) turn.instructions.back().cacheBreakpoint = true;
}

Result<ConversationFrame> runningFrame(const TurnState& turn) {
  // The running turn is copied and wrapped as an answered one without an answer, since
  // sliceHistory takes whole frames.
  const ConversationFrame whole = AnsweredTurn{.user = turn.record.user, .turn = turn.record.turn};
  return std::move(TRY(sessions::sliceHistory(std::span(&whole, 1), turn.compacted)).front());
}

Result<> rereadConversation(TurnState& turn) {
  if (turn.firstEffort) {
    // The change to the present effort may stand in a turn that is now summed up.
    auto [first, change] = model::sessionEffort(turn.history, turn.capabilities.efforts, turn.options.effort);
    turn.firstEffort = std::move(first);
    turn.record.turn.effortUpdate = std::move(change);
  }
  std::vector<ConversationFrame> frames(turn.history.begin(), turn.history.end());
  // Comes after the effort change is set above, because the frame copies the turn's record with
  // it.
  frames.push_back(TRY(runningFrame(turn)));
  TRY(readHistory(turn, frames, false, false));
  // These texts are in no frame, and readHistory has just emptied the messages, so they are added
  // again.
  for (const std::string& text : turn.told) turn.messages.push_back({.role = Role::user, .text = text});
  turn.host.tools.conversationShrank(frames);
  turn.context = ContextUpdates(frames);
  return noteContextChange(turn);
}

}  // namespace tarv::turn
