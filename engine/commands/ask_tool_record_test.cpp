#include "engine/commands/ask_tool_record.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_texts.h"

namespace tarv::ask {
namespace {

TEST(AskToolRecord, ShowsNoSecretOfACall) {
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

TEST(AskToolRecord, CutsLongArguments) {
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
