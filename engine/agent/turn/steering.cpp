/*
 * Steering reaches a turn in two moves: takeSteering fetches it from the host, and addSteering
 * writes it both to the messages for the model and to the turn's record.
 */
#include "engine/agent/turn/steering.h"

#include "engine/conversation/history_messages.h"

namespace tarv::turn {

Result<TakenSteering> takeSteering(const TurnState& turn, SteeringBoundary boundary) {
  if (!turn.host.takeSteering) return TakenSteering{};
  TakenSteering taken = TRY(turn.host.takeSteering(boundary));
  // Spares callers a "continue" that has nothing to add.
  if (taken.decision == SteeringDecision::continueTurn && taken.items.empty())
    taken.decision = SteeringDecision::none;
  return taken;
}

void addSteering(TurnState& turn, TakenSteering taken, const std::string& partialAnswer) {
  // A cancelled token stays cancelled, so the turn can only go on under the new one that came with
  // the items.
  if (turn.cancel.cancelled()) turn.cancel = std::move(taken.cancel);
  turn.greeting = false;  // there may be work now
  std::optional<std::string> prefix;
  if (!partialAnswer.empty()) {
    prefix = partialAnswer;
    turn.messages.push_back({.role = Role::assistant, .text = partialAnswer});
    breakAnswer(turn);
  }
  TurnRecord& record = turn.record.turn;
  for (UserInput& item : taken.items) {
    record.steering.push_back({.text = std::move(item.text),
                               .assistantPrefix = std::exchange(prefix, std::nullopt),
                               .afterSteps = record.steps.size(),
                               .sender = item.sender,
                               .inputSeq = item.inputSeq});
    turn.messages.push_back(conversation::steeringMessage(record.steering.back()));
  }
  log::event(turn.trace(), "agent", "prompt_steering_consumed", "items={}", taken.items.size());
}

}  // namespace tarv::turn
