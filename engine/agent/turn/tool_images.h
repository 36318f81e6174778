// The images of earlier tool results. A session that was opened again has them only in its files.
#pragma once

#include "engine/agent/turn/turn_state.h"

namespace tarv {

namespace turn {
// Of the user or of tools.
bool holdsImages(std::span<const ConversationFrame> frames);
}  // namespace turn

namespace turn {
// Puts them into the conversation again, or a note where that fails.
void loadToolImages(TurnState& turn);
}  // namespace turn

}  // namespace tarv
