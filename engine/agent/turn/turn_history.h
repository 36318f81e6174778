// The conversation of a turn as the model reads it.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv::turn {

// Past turns, for a turn that begins. `resuming`: it goes on with the last of them. `withImages`: its prompt
// has some.
Result<> readHistory(TurnState& turn, std::span<const ConversationFrame> frames, bool resuming,
                     bool withImages);

// The surroundings as they were when the session began, the standing instructions, the toolbox's menu.
void setInstructions(TurnState& turn, std::string toolboxMenu);

// The running turn as a frame, as far as no compaction has taken it.
Result<ConversationFrame> runningFrame(const TurnState& turn);

// After a compaction: the conversation anew, up to the latest word in it.
Result<> rereadConversation(TurnState& turn);

}  // namespace tarv::turn
