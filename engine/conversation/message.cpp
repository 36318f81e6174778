/*
 * Strips messages of provider replays whose source doesn't match the current model; other messages
 * stay untouched.
 */
#include "engine/conversation/message.h"

namespace tarv {

void conversation::dropForeignBindings(std::vector<ModelMessage>& messages, const ModelRef& current) {
  for (ModelMessage& message : messages)
    if (message.replay && !base::bindingMatches(message.replay->source, current)) message.replay.reset();
}

}  // namespace tarv
