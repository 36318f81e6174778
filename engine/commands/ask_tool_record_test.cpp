/*
 * Checks by examples that masking reaches the texts of records and events, and that cuts and call
 * targets come out exactly. The calls are built by hand, with just the fields that a case needs.
 */
#include "engine/commands/ask_tool_record.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_texts.h"

namespace tarv::ask {
namespace {

TEST(AskToolRecord, ShowsNoSecretOfACall) {
  // The second and third case put an escaped quote inside the value, the fourth must keep a count
  // and a mask that is already there, and the last two have nothing to mask.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"api_key: qwerty, x", "api_key: [redacted], x"},
      {"a.token = 'q \\' w' x", "a.token = '[redacted]' x"},
      {R"({\"password\": 1} secret:\"a\\\"b\" c)", R"({\"password\": 1} secret:\"[redacted]\" c)"},
      {"max_tokens: 55 token: [redacted]", "max_tokens: 55 token: [redacted]"},
      {"password=", "password="},
      {"name: x == :", "name: x == :"},
  };
  for (const auto& [said, shown] : cases)
    EXPECT_EQ(recordCall({.name = "shell"}, {.text = std::string(said)}, ToolOutcome::completed).result->text,
              shown);
}

// Scripts keep these lines in their logs.
TEST(AskToolRecord, NoPlaceOfARecordShowsASecret) {
  const std::string command = "deploy --password hunter2-is-long";
  const std::string arguments = R"({"action":"run","command":")" + command + "\"}";
  const ToolCall call{.id = "1", .name = "shell", .arguments = arguments};
  // The command stands in output, arguments and record, and serves as the reason below, so a
  // single place left unmasked fails the test.
  const AskToolCall record =
      recordCall(call, {.text = command, .commandRecord = arguments}, ToolOutcome::failed);
  for (const std::string& text :
       {record.result->text, *record.arguments, record.commandRecord, writeToolStart(call, "", 0),
        writeToolEnd(call, ToolOutcome::failed, command, 0, 0)})
    EXPECT_TRUE(text.contains("--password [redacted]") && !text.contains("hunter2")) << text;
}

TEST(AskToolRecord, CutsLongArguments) {
  // 5000 bytes less the 4096 kept are the 904 that the cut text reports.
  const std::string arguments = R"({"text":")" + std::string(5000, 'a') + "\"}";
  EXPECT_EQ(argumentsPreview({.name = "x", .arguments = arguments}),
            R"({"text":")" + std::string(4096, 'a') + "…[904 more bytes]\"}");
  EXPECT_EQ(argumentsPreview({.name = "x", .arguments = "[1]"}), std::nullopt);
}

TEST(AskToolRecord, SaysWhatASubagentIsAskedFor) {
  const ToolDef tools[] = {{.text = &toolTexts::subagent, .kind = ToolKind::subagent}};
  EXPECT_EQ(callTarget(tools, {.name = "subagent", .arguments = R"({"action":"close","agent":"ann"})"}, "/w"),
            "closing ann");
}

}  // namespace
}  // namespace tarv::ask
