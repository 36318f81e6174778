/*
 * Helpers that add to a running turn or write to the user's display; the display ones do nothing
 * when the host takes no output.
 */
#include "engine/agent/turn_state.h"

namespace tarv::turn {

// The message is built before the step is moved into the record. Both must tell the same answer,
// or the session would differ from what the model read.
void keepAnswer(TurnState& state, ModelStep step) {
  state.messages.push_back({.role = Role::assistant,
                            .text = step.assistant.value_or(""),
                            .calls = step.calls,
                            .replay = step.replay});
  state.record.turn.steps.push_back(std::move(step));
}

// Goes into the messages only; the record does not get it.
void tellModel(TurnState& state, std::string text) {
  state.messages.push_back({.role = Role::user, .text = std::move(text)});
}

void sayOperational(const TurnState& state, std::string_view line) {
  if (!state.host.assistantOutput) return;
  state.host.assistantOutput({.kind = AssistantOutput::Kind::operational, .text = line});
  state.host.assistantOutput({.kind = AssistantOutput::Kind::operational, .text = "\n"});
}

void breakAnswer(const TurnState& state) {
  if (!state.host.assistantOutput) return;
  state.host.assistantOutput({.kind = AssistantOutput::Kind::rendered, .text = "\n"});
  state.host.assistantOutput({.kind = AssistantOutput::Kind::answerBreak});
}

}  // namespace tarv::turn
