#include "engine/conversation/message.h"

namespace tarv {

void reasoning::dropForeignBindings(std::vector<ModelMessage>& messages, const ModelRef& current) {
  for (ModelMessage& message : messages)
    if (message.replay && !bindingMatches(message.replay->source, current)) message.replay.reset();
}

}  // namespace tarv
