#include "engine/conversation/frame.h"

namespace tarv {

const UserInput* inputOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->user;
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted ? &interrupted->user : nullptr;
}

UserInput* inputOf(ConversationFrame& frame) {
  return const_cast<UserInput*>(inputOf(std::as_const(frame)));
}

const TurnRecord* recordOf(const ConversationFrame& frame) {
  if (const auto* answered = std::get_if<AnsweredTurn>(&frame)) return &answered->turn;
  const auto* interrupted = std::get_if<InterruptedTurn>(&frame);
  return interrupted ? &interrupted->turn : nullptr;
}

TurnRecord* recordOf(ConversationFrame& frame) {
  return const_cast<TurnRecord*>(recordOf(std::as_const(frame)));
}

}  // namespace tarv
