/*
 * Checks how stored frames become the messages that a model reads. Small builders make the frames,
 * `spoken` runs them through appendFrameMessages and flattens each message to a role letter and
 * its text, so an expectation shows speaker, wording and order at once. The last test also looks
 * at the messages themselves, because replays and fallback texts don't appear in those strings.
 */
#include "engine/compaction/request_history.h"

#include <gmock/gmock.h>

#include "engine/compaction/state.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::compaction {
namespace {

using testing::ElementsAre;

// One letter for who speaks, and the text.
std::vector<std::string> spoken(const Conversation& messages) {
  // The role's numeric value picks the letter, so the letters must stay in the order of the enum.
  // The expectations below use u for a user's text, a for an answer and t for a tool's result.
  std::vector<std::string> texts;
  for (const ModelMessage& message : messages)
    texts.push_back(std::string(1, "suat"[static_cast<std::size_t>(message.role)]) + " " + message.text);
  return texts;
}

// Leaves `resuming` at false, so the last frame counts as ended and gets its closing notes.
std::vector<std::string> spoken(const std::vector<ConversationFrame>& frames) {
  Conversation messages;
  appendFrameMessages(messages, frames);
  return spoken(messages);
}

ConversationFrame answered(std::string user, std::string reply) {
  return AnsweredTurn{.user = {.text = std::move(user)}, .assistant = std::move(reply)};
}
// Without a reply the optional stays empty, which stands for a turn cut off before the model wrote
// a word.
ConversationFrame cutOff(std::string user, std::optional<std::string> reply = {}) {
  return InterruptedTurn{.user = {.text = std::move(user)}, .assistant = std::move(reply)};
}
// The stored user text is always the `unfinished` note, so a test that expects another note proves
// that the text was chosen anew from the frames before it.
ConversationFrame resumed(std::string reply) {
  return answered(std::string(resumeNote::unfinished), std::move(reply));
}

const std::string aborted =
    "u <turn_aborted>\nThe previous turn ended before completion. Any tools or commands may have partially "
    "executed. Do "
    "not continue this request unless the user explicitly asks to continue.\n</turn_aborted>";

// `afterSteps` decides the place: the steering with 0 comes before the only step, the entries with
// 1 come behind its result. Permission feedback and the context note share one user message with a
// blank line between them. The recovery prompt loses its tags, while "faster" is wrapped as
// steering and follows its assistant prefix "So".
TEST(RequestHistory, PutsWhatHappenedInATurnInItsOrder) {
  ToolCall call{.id = "c", .name = "shell", .arguments = "{}"};
  AnsweredTurn turn{.user = {.text = "go"}, .assistant = "done"};
  turn.turn.steps = {
      {.assistant = "I run",
       .calls = {call},
       .results = {
           {.callId = "c", .toolName = "shell", .output = "out", .permissionFeedback = {"be careful"}}}}};
  turn.turn.contextNotes = {{.text = "note", .afterSteps = 1}};
  turn.turn.steering = {{.text = "<tarv_recovery_prompt>\nGo on.\n</tarv_recovery_prompt>", .afterSteps = 0},
                        {.text = "faster", .assistantPrefix = "So", .afterSteps = 1}};
  EXPECT_THAT(spoken({turn}),
              ElementsAre("u go", "u Go on.", "a I run", "t out", "u be careful\n\nnote", "a So",
                          "u " + steering::wrap(SteeringSource::user, "faster"), "a done"));
}

TEST(RequestHistory, SaysHowATurnEnded) {
  EXPECT_THAT(
      spoken({cutOff("go", "I wa"), answered("b", "c")}),
      ElementsAre("u go", "a I wa\n\nThe previous response ended before completion.", aborted, "u b", "a c"));
  // The call has no result of its own, yet a tool message must answer it: "aborted by user", with
  // the handle to the captured output. The completed tool is only named in the assistant's text.
  InterruptedTurn running{.user = {.text = "go"},
                          .assistant = "I run",
                          .call = ToolCall{.id = "c", .name = "shell"},
                          .completedTools = {"read_file"}};
  running.command = CancelledCommand{.replay = OutputHandle{std::string(128, 'h'), 9}};
  EXPECT_THAT(
      spoken({running}),
      ElementsAre(
          "u go", "a I run\n\nInterrupted by user after completing 1 tool call: read_file",
          "t aborted by user\n<command_output_handle>" + std::string(128, 'h') +
              "</command_output_handle>\nFull captured command output is available through read_tool_result "
              "with this handle.",
          aborted));
  // A handle of 128 characters is passed on; with 129 the hint about the output disappears and the
  // bare "aborted by user" is left. Index 2 is the tool message, behind the user's and the
  // assistant's.
  running.command->replay->handle += 'h';
  EXPECT_EQ(spoken({running})[2], "t aborted by user");
}

TEST(RequestHistory, TellsAResumedTurnWhetherAnythingRan) {
  const std::string nothing = "u " + std::string(resumeNote::unanswered);
  const std::string something = "u " + std::string(resumeNote::unfinished);
  // No reply and no completed tool, so the note says that nothing was answered. The resume note
  // also takes the place of the <turn_aborted> message.
  EXPECT_THAT(spoken({cutOff("go"), resumed("ok")}), ElementsAre("u go", nothing, "a ok"));
  // One completed tool is enough for the other note, even without any text from the assistant.
  InterruptedTurn worked{.user = {.text = "go"}, .completedTools = {"shell"}};
  EXPECT_THAT(spoken({worked, resumed("ok")}), ElementsAre("u go", something, "a ok"));
  // Two crashes in a row leave one note.
  EXPECT_THAT(spoken({worked, cutOff(std::string(resumeNote::unfinished)), resumed("ok")}),
              ElementsAre("u go", something, "a ok"));
  // Behind a summary there is no turn left that could show that nothing ran, so the note is the
  // cautious one. Index 1 is the message after the summary.
  EXPECT_EQ(spoken({CompactedSummary{.summary = "S"}, resumed("ok")})[1], something);

  Conversation messages;
  std::vector<ConversationFrame> frames = {answered("a", "b"), cutOff("go", "I wa")};
  appendFrameMessages(messages, frames, true);
  EXPECT_THAT(spoken(messages), ElementsAre("u a", "a b", "u go", "a I wa"));
}

TEST(RequestHistory, BeginsWithTheSummaryOfACompaction) {
  EXPECT_EQ(spoken({CompactedSummary{.summary = "S"}})[0],
            "u This session is being continued from earlier compacted context. The summary below covers the "
            "earlier portion "
            "of the conversation.\n\nS\n\nRecent conversation turns are preserved verbatim.\nContinue the "
            "conversation from "
            "where it left off without asking the user to repeat context. Resume directly.");
  // A summary that writeState made is rendered under its own tag, without the introduction that a
  // plain text gets above.
  EXPECT_TRUE(spoken({CompactedSummary{.summary = compaction::writeState({})}})[0].starts_with(
      "u <compacted_conversation>\n"));

  // A provider's own summary goes back to it, and so does its reasoning in the turns that it keeps.
  compaction::State state;
  // `keptTurns` = 1 covers the first turn behind the summary; the second one lies past that count.
  state.provider = compaction::ProviderBlock{
      .provider = "codex", .model = "m", .text = "T", .partsJson = "[1]", .keptTurns = 1};
  // `own` names the same provider and model as the block, `other` a different provider. Both turns
  // below carry a replay from `other`.
  ModelRef own{{ProviderKind::codex, "", {}}, "m"};
  ModelRef other{{ProviderKind::grok, "", {}}, "g"};
  auto turn = [&](const ModelRef& source) {
    return AnsweredTurn{.user = {.text = "u"}, .replay = ProviderReplay{source, "[]"}};
  };
  std::vector<ConversationFrame> frames = {CompactedSummary{.summary = compaction::writeState(state)},
                                           turn(other), turn(other)};
  Conversation messages;
  appendFrameMessages(messages, frames);
  // One message for the summary and two for each of the two turns. It is an ASSERT because the
  // indexes below, up to 4, would otherwise run past the end.
  ASSERT_EQ(messages.size(), 5u);
  EXPECT_EQ(messages[0].replay, Shared<ProviderReplay>(ProviderReplay{own, "[1]"}));
  EXPECT_TRUE(messages[0].fallbackText->starts_with("<compacted_conversation>"));
  // Same replay, different outcome: the kept turn's answer at index 2 loses it, the later turn's
  // answer at index 4 has it still.
  EXPECT_FALSE(messages[2].replay);
  EXPECT_TRUE(messages[4].replay);
}

}  // namespace
}  // namespace tarv::compaction
