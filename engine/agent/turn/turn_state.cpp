/*
 * Keeps the two accounts of a running turn in step: the messages that the model reads and the
 * record that the session stores. Answers and notes on the surroundings enter both, while the
 * engine's own texts enter the messages and a list that the next kept answer empties. The
 * functions that show something write to the host's view and change neither account.
 */
#include "engine/agent/turn/turn_state.h"

#include "engine/conversation/history_messages.h"

namespace tarv::turn {

void keepAnswer(TurnState& turn, ModelStep step) {
  turn.told.clear();
  turn.messages.push_back({.role = Role::assistant,
                           .text = step.assistant.value_or(""),
                           .calls = step.calls,
                           .replay = step.replay});
  // Moved last, since the message above copies its text, calls and replay from the step.
  turn.record.turn.steps.push_back(std::move(step));
}

void addNote(TurnState& turn, ContextNote note) {
  TurnRecord& record = turn.record.turn;
  // The number of answers kept so far, 0 before the first, marks the note's place among the steps.
  note.afterSteps = record.steps.size();
  conversation::append(turn.messages, {.role = Role::user, .injected = true, .text = note.text});
  record.contextNotes.push_back(std::move(note));
}

Result<> noteContextChange(TurnState& turn) {
  if (auto note = turn.context.next(TRY(turn.host.facts.runtimeContext())))
    addNote(turn, {.text = std::move(*note)});
  return {};
}

void tellModel(TurnState& turn, std::string text) {
  turn.told.push_back(text);
  turn.messages.push_back({.role = Role::user, .text = std::move(text)});
}

void showAnswer(const TurnState& turn, std::string_view text) {
  turn.host.recorder.awaitPrompt();
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::started});
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::source, .text = text});
}

void sayOperational(const TurnState& turn, std::string_view line) {
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::operational, .text = line});
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::operational, .text = "\n"});
}

void breakAnswer(const TurnState& turn) {
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::rendered, .text = "\n"});
  turn.host.view.assistantOutput({.kind = AssistantOutput::Kind::answerBreak});
}

}  // namespace tarv::turn
