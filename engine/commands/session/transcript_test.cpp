/*
 * Checks both printed forms of a conversation against one example with a compacted, an answered
 * and an interrupted turn. Its strings carry a tab, a carriage return, an escape sequence, an
 * invalid byte and a direction override, so the expected results show how unusual characters come
 * out.
 */
#include "engine/commands/session/transcript.h"

#include <gmock/gmock.h>

#include "engine/base/json/json.h"

namespace tarv::session_cli {
namespace {

// The answered turn has no final answer, and the interrupted one has a call but no recorded steps.
// The expected outputs below rest on these gaps.
Transcript example() {
  const ToolCall call{.id = "c\t1", .name = "shell", .arguments = "{\"command\":\"ls\"}"};
  const ToolResult result{
      .callId = "c\t1", .toolName = "shell", .output = "a\r\nb\x1b[31m\xff", .failed = true};
  AnsweredTurn answered{
      .user = {.text = "Look", .images = {{.path = "/a\u202e.png", .mediaType = "image/png"}}}};
  answered.turn.steps = {{.assistant = "I look.", .calls = {call}, .results = {result}}};
  answered.turn.files = {{.path = "a.txt", .action = FileAction::edit}};
  InterruptedTurn interrupted{
      .user = {.text = "Go on"}, .call = call, .completedTools = {"read_file", "grep"}};
  return {.id = "s1",
          .createdMs = 1,
          .updatedMs = 2,
          .language = "en",
          .frames = {CompactedSummary{"All before.", 3, 1}, answered, interrupted}};
}

TEST(Transcript, IsPlainTextThatChangesNothingAtTheTerminal) {
  EXPECT_EQ(transcriptText(example()),
            "[session] s1\ncreated_at_ms: 1\nupdated_at_ms: 2\nlanguage: en\nhistory_len: 3\n"
            "\n[turn 1]\n[compacted] removed_turns=3 compactions=1\nAll before.\n"
            "\n[turn 2]\n[user]\nLook\n[images] 1\n - /a\\u{202e}.png (image/png)\n"
            "[execution]\nassistant:\nI look.\ntool_call: c\\x091 shell\narguments:\n{\"command\":\"ls\"}\n"
            "tool_result: c\\x091 shell failure\noutput:\na\nb\\x1b[31m\\xff\nfile: edit success a.txt\n"
            "[assistant]\n(empty)\n"
            "\n[turn 3]\n[user]\nGo on\n[interrupted]\ntool_call_id: c\\x091\ntool_name: shell\n"
            "completed_tools: read_file, grep\n");
}

TEST(Transcript, ShowsTheLastTurnsUnderTheirOwnNumbers) {
  Transcript transcript = example();
  // Three frames and a tail of 1 leave index 2, which is turn 3: the numbers don't restart at the
  // cut.
  transcript.tail = 1;
  const std::string text = transcriptText(transcript);
  EXPECT_THAT(text, testing::HasSubstr("first_turn: 3\n\n[turn 3]\n"));
  // A tail longer than the history shows everything from turn 1.
  transcript.tail = 50;
  EXPECT_THAT(transcriptText(transcript), testing::HasSubstr("first_turn: 1\n\n[turn 1]\n"));
  // The tail is still set, so first_turn is printed as 1 even without frames.
  transcript.frames.clear();
  EXPECT_THAT(transcriptText(transcript), testing::EndsWith("first_turn: 1\n\n(no history yet)\n"));
}

TEST(Transcript, IsOneLineOfJson) {
  Transcript transcript = example();
  transcript.address = "s0/tester";
  const std::string line = transcriptJson(transcript);
  EXPECT_TRUE(json::parse(line)) << line;
  EXPECT_THAT(line, testing::StartsWith(
                        R"({"kind":"session_detail","id":"s1","address":"s0/tester","created_at_ms":1,)"
                        R"("updated_at_ms":2,"history_len":3,"conversation_language":"en","history":[)"
                        R"({"kind":"compacted_summary","summary":"All before.","removed_turn_count":3,)"
                        R"("compaction_count":1},{"kind":"assistant","user":{"text":"Look","images":[)"));
  EXPECT_THAT(line,
              testing::HasSubstr(R"("execution":{"schema_version":3,"tool_steps":[{"assistant":"I look.",)"
                                 R"("tool_calls":[{"id":"c\t1","name":"shell",)"
                                 R"("arguments_json":"{\"command\":\"ls\"}","provider_result":null}],)"
                                 R"("tool_results":[{"tool_call_id":"c\t1","tool_name":"shell",)"
                                 R"("status":"failure",)"));
  // The interrupted turn has no steps, files, steering or notes, so no `execution` follows the
  // tool names.
  EXPECT_THAT(line, testing::EndsWith(R"("completed_tool_names":["read_file","grep"]}]})"
                                      "\n"));
}

}  // namespace
}  // namespace tarv::session_cli
