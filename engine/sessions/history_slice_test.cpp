/*
 * Cuts a small history in the middle of a turn and checks what ends up on each side. The helper
 * turn builds turns with known contents, told flattens one into a line of text, and the test
 * compares those lines, so a lost or misplaced entry shows up in the failure message.
 */
#include "engine/sessions/history_slice.h"

#include <gmock/gmock.h>

namespace tarv::sessions {
namespace {

// Three steps; a text, a note and a model call came in after each.
ConversationFrame turn(std::string name) {
  AnsweredTurn turn{.user = {.text = name}, .assistant = name + " done"};
  turn.turn.summary = TurnSummary();
  for (std::uint64_t step = 1; step <= 3; ++step) {
    std::string mark = std::to_string(step);
    turn.turn.steps.push_back({.assistant = name + mark});
    turn.turn.steering.push_back({.text = "text" + mark, .afterSteps = step});
    turn.turn.contextNotes.push_back({.text = "note" + mark, .afterSteps = step});
    turn.turn.modelCalls.push_back({.generationId = mark, .afterSteps = step, .afterSteering = step - 1});
  }
  return turn;
}

// A turn in one line: its steps, and what came in, with its place.
std::string told(const ConversationFrame& frame) {
  const TurnRecord& turn = *recordOf(frame);
  std::string text = inputOf(frame)->text + ":";
  for (const ModelStep& step : turn.steps) text += " " + *step.assistant;
  for (const SteeringEntry& entry : turn.steering)
    text += " " + entry.text + "@" + std::to_string(entry.afterSteps);
  for (const ContextNote& note : turn.contextNotes)
    text += " " + note.text + "@" + std::to_string(note.afterSteps);
  for (const ModelCallRecord& call : turn.modelCalls)
    text += " call" + *call.generationId + "@" + std::to_string(call.afterSteps) + "," +
            std::to_string(call.afterSteering);
  // The frame must hold an AnsweredTurn, or std::get throws. A half without the answer has an
  // empty assistant text, so its line ends in a space.
  return text + " " + std::get<AnsweredTurn>(frame).assistant;
}

TEST(HistorySlice, DividesATurnAndLosesNothing) {
  std::vector<ConversationFrame> history = {CompactedSummary{}, turn("a"), turn("b"), turn("c")};
  // Positions count turns after the leading summary, so this one cuts turn b after two steps and
  // one steering text.
  auto before = sliceHistory(history, {}, HistoryPosition{1, 2, 1});
  auto after = sliceHistory(history, {1, 2, 1});
  ASSERT_TRUE(before && after);
  ASSERT_EQ(before->size(), 2u);
  ASSERT_EQ(after->size(), 2u);
  EXPECT_EQ((*before)[0], history[1]);
  EXPECT_EQ(told((*before)[1]), "b: b1 b2 text1@1 note1@1 call1@1,0 call2@2,1 ");
  // Places in the later half count from the cut: text3 came after step 3 and is now at 3 - 2 = 1.
  // call2 was made exactly at the cut, 2 steps and 1 text, and is expected in both halves.
  EXPECT_EQ(told((*after)[0]), "b: b3 text2@0 text3@1 note2@0 note3@1 call2@0,0 call3@1,1 b done");
  EXPECT_EQ((*after)[1], history[3]);
  EXPECT_EQ(sliceHistory(history, {1}, HistoryPosition{2})->size(), 1u);
  // Each turn has three steps and three texts, so 4 is too many of either. The last position takes
  // step 2 but leaves out text1, which came in before it.
  for (HistoryPosition bad : {HistoryPosition{0, 4, 0}, {0, 0, 4}, {0, 2, 0}})
    EXPECT_EQ(sliceHistory(history, bad).error(), Error::InvalidContextHistoryStart);
}

}  // namespace
}  // namespace tarv::sessions
