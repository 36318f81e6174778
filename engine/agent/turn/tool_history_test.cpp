/*
 * Checks the rewriting of old and fresh tool calls by comparing exact text. Past calls are built
 * by pastCalls as one answer with its results, rewritten in place, and printed by told, so that a
 * single string shows names, arguments, order and summaries at once. Fresh calls are compared by
 * their argument text alone.
 */
#include "engine/agent/turn/tool_history.h"

#include <gtest/gtest.h>

#include "engine/conversation/tool_texts.h"

namespace tarv {
namespace {

const ToolDef tools[] = {{.text = &toolTexts::shell(true, false), .kind = ToolKind::command},
                         {.text = &toolTexts::subagent, .kind = ToolKind::subagent}};

// The ids count from c0, and each result's text names its call, so the output "out c3" shows which
// call a moved result belongs to.
Conversation pastCalls(const std::vector<std::pair<std::string, std::string>>& calls) {
  Conversation messages;
  ModelMessage answer{.role = Role::assistant};
  for (const auto& [name, arguments] : calls)
    answer.calls.push_back(
        {.id = "c" + std::to_string(answer.calls.size()), .name = name, .arguments = arguments});
  messages.push_back(answer);
  for (const ToolCall& call : answer.calls)
    messages.push_back(
        {.role = Role::tool, .text = "out " + call.id, .callId = call.id, .toolName = call.name});
  return messages;
}

// Tool messages start with their tool's name; other messages start with their bare text, so an
// answer without text prints as an empty line before its calls.
std::string told(const Conversation& messages) {
  std::string text;
  for (const ModelMessage& message : messages) {
    text += message.role == Role::tool ? message.toolName + ": " : "";
    text += message.text + "\n";
    for (const ToolCall& call : message.calls) text += "  " + call.name + call.arguments + "\n";
  }
  return text;
}

// First a lone exec beside an unrelated tool, which becomes a shell call and loses "x". Then an
// exec beside a read, where both are told, and the one kept result comes before the summaries.
TEST(ToolHistory, SpeaksOfTodaysTools) {
  auto messages =
      pastCalls({{"terminal", R"({"action":"exec","command":"ls","cwd":null,"x":1})"}, {"note", "{}"}});
  turn::rewriteOldCalls(messages, tools);
  EXPECT_EQ(told(messages),
            "\n  shell{\"action\":\"run\",\"command\":\"ls\",\"cwd\":null}\n  note{}\nshell: out c0\nnote: "
            "out c1\n");

  messages = pastCalls({{"terminal", R"({"action":"exec","command":"ls"})"},
                        {"terminal", R"({"action":"read"})"},
                        {"subagent", R"({"command":{"lifecycle":{}}})"},
                        {"read_tool_result", R"({"request":{"handle":"h"}})"}});
  turn::rewriteOldCalls(messages, tools);
  EXPECT_EQ(told(messages),
            "\n  read_tool_result{\"handle\":\"h\"}\nread_tool_result: out c3\n"
            "[Prior terminal exec action completed. Stored result follows.]\nout c0\n"
            "[Prior terminal read action completed. Stored result follows.]\nout c1\n"
            "[Prior subagent lifecycle action completed. Stored result follows.]\nout c2\n");
}

// The call itself needs no rewriting here, so these cases show that results are shortened all the
// same. A pending of false and a delivery of "later" are left out; a number as result, a missing
// error_code and plain text leave the answer as stored.
TEST(ToolHistory, KeepsOfSubagentsWhatTheModelNeeds) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"ok":true,"agent":"ann","error_code":null,"pending":false,"delivery":"queued"})",
       R"({"ok":true,"result":null,"error_code":null,"delivery":"queued"})"},
      {R"({"pending":true,"ok":false,"result":"x","error_code":"lost","delivery":"later"})",
       R"({"ok":false,"result":"x","error_code":"lost","pending":true})"},
      {R"({"error_code":null, "ok":true, "result":7})", R"({"error_code":null, "ok":true, "result":7})"},
      {R"({"ok":true,"agent":"ann"})", R"({"ok":true,"agent":"ann"})"},
      {"gone", "gone"},
  };
  for (const auto& [stored, read] : cases) {
    auto messages = pastCalls({{"subagent", R"({"action":"message"})"}});
    ModelMessage result = messages[1];
    result.text = stored;
    messages.replace(1, result);
    turn::rewriteOldCalls(messages, tools);
    EXPECT_EQ(messages[1].text, read);
  }
}

TEST(ToolInput, IsPutInOrder) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"request":{"action":"write","input":{"keys":"ctrl-c"},"lease":"NULL"}})",
       R"({"action":"write","write":{"kind":"keys","keys":"ctrl-c"}})"},
      {R"({"request":{"command":"ls"}})", R"({"command":"ls"})"},
      {R"({ "action": "run" })", R"({ "action": "run" })"},
      {"{broken", "{broken"},
  };
  for (const auto& [written, meant] : cases) {
    std::vector<ToolCall> calls{{.id = "1", .name = "shell", .arguments = written}};
    turn::normalizeCalls(calls, tools);
    EXPECT_EQ(calls[0].arguments, meant);
  }
}

}  // namespace
}  // namespace tarv
