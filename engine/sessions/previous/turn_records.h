// Turns as sessions kept them that did not write event by event: one JSON object each. Every version is read
// by the same code: what a version doesn't have yet is missing.
#pragma once

#include "engine/conversation/frame.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {

// BadBody when it is no such object.
Result<ConversationFrame> readTurnFrame(std::string_view json);

// What the user had said in the turns that a summary replaced, if it is a summary and has kept that.
Result<std::vector<std::string>> readReplacedPrompts(std::string_view json);

// The turn that was running when the record was written: the session was to go on with it.
Result<InterruptedTurn> readCheckpoint(std::string_view json);

}  // namespace tarv::sessions
