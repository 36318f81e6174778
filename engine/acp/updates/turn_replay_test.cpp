/*
 * Replays stored frames into a recording client and compares everything it was sent, so both the
 * content and the order of the updates are checked. One test covers a full turn with images,
 * failed and unclaimed results, a diff and steering. The others cover turns that broke off and
 * inputs that are not the user's own.
 */
#include "engine/acp/updates/turn_replay.h"

#include <gtest/gtest.h>

#include "engine/acp/updates/testing.h"
#include "engine/base/digest/digest.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/tools/rows.h"

namespace tarv::acp {
namespace {

const std::vector<ToolDef> tools{toolRows::readFile, toolRows::editFile};

// Client and viewer are new for each frame, so message numbers start at 1 and no saved result is
// known from an earlier replay.
std::string replayed(const ConversationFrame& frame) {
  test::RecordedUpdates client;
  ToolViewer viewer({.tools = tools, .workspace = "/work"});
  EXPECT_TRUE(TurnReplay(client, viewer).send(frame));
  return client.lines();
}

// Just the eight bytes that open a PNG file. They hold no zero byte, so the view made from the
// literal has them all.
constexpr std::string_view png = "\x89PNG\r\n\x1a\n";

TEST(TurnReplay, ShowsAWholeTurnInItsOrder) {
  // The first image has its data and the matching digest and is shown. The second has nothing but
  // an id and must turn into the line "Image #2 unavailable".
  AnsweredTurn turn{.user = {.text = "Mend it",
                             .images = {{.id = 1,
                                         .mediaType = "image/png",
                                         .snapshotSha256 = digest::sha256Hex(png),
                                         .data = std::string(png)},
                                        {.id = 2}}},
                    .assistant = "Done."};
  ToolResult edited{.callId = "c2", .toolName = "edit_file", .output = "ok"};
  // The elision splits the lines into two diffs. The first has the old text "same, old" and the
  // new text "same, new"; the second has an empty old text and the new text "last". The relative
  // path is resolved against the workspace.
  edited.file = FilePresentation{.path = "a.txt",
                                 .edited = true,
                                 .lines = {{.text = "same"},
                                           {.text = "old", .kind = DiffLineKind::deletion},
                                           {.text = "new", .kind = DiffLineKind::addition},
                                           {.text = "9 unchanged lines", .kind = DiffLineKind::elision},
                                           {.text = "last", .kind = DiffLineKind::addition}},
                                 .additions = 2,
                                 .deletions = 1};
  // The result of c3 has no call in its step, so a call with empty arguments is expected for it,
  // titled "Reading file" for want of a path. Its empty output gives an update without content.
  turn.turn.steps = {
      {.assistant = "I look.",
       .calls = {{.id = "c1", .name = "read_file", .arguments = R"({"path":"a.txt"})"}},
       .results = {{.callId = "c1", .toolName = "read_file", .output = "gone", .failed = true}}},
      {.calls = {{.id = "c2", .name = "edit_file", .arguments = R"({"path":"a.txt"})"}},
       .results = {edited, {.callId = "c3", .toolName = "read_file", .output = ""}}}};
  // The first entry opens like a subagent's report and is not shown. The second belongs after step
  // one, with its prefix before it as the agent's text. The third names more steps than there are
  // and so comes after the last step, but before the answer.
  turn.turn.steering = {{.text = std::string(conversation::subagentReport) + "x", .afterSteps = 0},
                        {.text = "Faster", .assistantPrefix = "Then", .afterSteps = 1},
                        {.text = "Now", .afterSteps = 9}};
  // Ends with one brace more than it opens: the last one closes the update it is put into.
  const std::string_view meta = R"("_meta":{"tarv":{"toolCall":{"internal":false}}}})";
  // The number after # tells messages apart: the text and both images are all #1, while tool calls
  // take no number. Braces are doubled because fmt reads the text, and {0} is where `meta` goes.
  EXPECT_EQ(
      replayed(turn),
      fmt::format(
          "user #1: Mend it\n"
          R"(user #1: {{"type":"image","data":"iVBORw0KGgo=","mimeType":"image/png"}})"
          "\n"
          "user #1: Image #2 unavailable\n"
          "agent #2: I look.\n"
          R"({{"sessionUpdate":"tool_call","toolCallId":"c1","name":"read_file","title":"Reading a.txt","kind":"read","status":"pending","rawInput":{{"path":"a.txt"}},{0})"
          "\n"
          R"({{"sessionUpdate":"tool_call_update","toolCallId":"c1","status":"failed","content":[{{"type":"content","content":{{"type":"text","text":"gone"}}}}]}})"
          "\n"
          "agent #3: Then\n"
          R"(user #4 {{"tarv":{{"steering":{{"requestId":null}}}}}}: Faster)"
          "\n"
          R"({{"sessionUpdate":"tool_call","toolCallId":"c2","name":"edit_file","title":"Editing a.txt","kind":"edit","status":"pending","rawInput":{{"path":"a.txt"}},{0})"
          "\n"
          R"({{"sessionUpdate":"tool_call_update","toolCallId":"c2","status":"completed","content":[{{"type":"content","content":{{"type":"text","text":"ok"}}}},)"
          R"({{"type":"diff","path":"/work/a.txt","oldText":"same\nold\n","newText":"same\nnew\n"}},{{"type":"diff","path":"/work/a.txt","oldText":"","newText":"last\n"}}]}})"
          "\n"
          R"({{"sessionUpdate":"tool_call","toolCallId":"c3","name":"read_file","title":"Reading file","kind":"read","status":"pending","rawInput":{{}},{0})"
          "\n"
          R"({{"sessionUpdate":"tool_call_update","toolCallId":"c3","status":"completed"}})"
          "\n"
          R"(user #5 {{"tarv":{{"steering":{{"requestId":null}}}}}}: Now)"
          "\n"
          "agent #6: Done.\n",
          meta));
}

TEST(TurnReplay, SaysHowATurnWithoutAnswerEnded) {
  // The partial answer is kept and the reason follows as a message of its own. With neither flag
  // set the turn counts as cancelled.
  const InterruptedTurn turn{.user = {.text = "Go"}, .assistant = "I was"};
  EXPECT_EQ(replayed(turn), "user #1: Go\nagent #2: I was\nagent #3: Cancelled\n");
  EXPECT_TRUE(replayed(InterruptedTurn{.failed = true}).ends_with(": Failed\n"));
  // Both flags are set to show that `stopped` wins.
  EXPECT_TRUE(replayed(InterruptedTurn{.failed = true, .stopped = true})
                  .ends_with(": tarv stopped before this turn finished\n"));
}

TEST(TurnReplay, ShowsNothingThatTheUserDidNotWrite) {
  // The input came from a child and is left out, so the answer is the first message.
  EXPECT_EQ(replayed(AnsweredTurn{.user = {.text = "report", .sender = Sender::child}, .assistant = "Good."}),
            "agent #1: Good.\n");
  // The engine's note is replaced by a line in the agent's name, and the empty answer adds
  // nothing.
  EXPECT_EQ(replayed(AnsweredTurn{.user = {.text = std::string(resumeNote::unfinished)}}),
            "agent #1: Resuming the interrupted request\n");
  // A summary replays as nothing, and replayed() still expects success.
  EXPECT_EQ(replayed(CompactedSummary{.summary = "earlier"}), "");
}

}  // namespace
}  // namespace tarv::acp
