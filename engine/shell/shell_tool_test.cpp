#include "engine/shell/shell_tool.h"

#include <gtest/gtest.h>

#include "engine/base/clock.h"
#include "engine/base/test_folder.h"
#include "engine/conversation/tool_context.h"
#include "engine/shell/rows.h"
#include "engine/shell/sessions.h"

namespace tarv::shell {
namespace {

class ShellTool : public testing::Test {
 protected:
  ShellTool() {
    context.workspaceRoot = folder.path();
    context.shellSessions = &sessions;
  }

  ToolOutput call(json::Value arguments) {
    auto parsed = toolRows::shell().parse(context, json::toText(arguments));
    if (!parsed) return std::move(parsed.error());
    if (auto refused = (*parsed)->check(context)) return ToolOutput::failure(*refused);
    auto output = (*parsed)->run(context);
    return output ? std::move(*output) : ToolOutput::failure(std::string(errorName(output.error())));
  }

  ToolOutput run(std::string_view command, json::Object more = {}) {
    json::Value arguments(json::Object{{"action", "run"}, {"profile", "clean"}, {"command", command}});
    for (json::Member& member : more) arguments.set(member.key, std::move(member.value));
    return call(std::move(arguments));
  }

  static json::Value parsed(const ToolOutput& output) {
    auto value = json::parse(output.text);
    EXPECT_TRUE(value) << output.text;
    return value ? std::move(*value) : json::Value();
  }
  static std::string text(const ToolOutput& output, std::string_view member) {
    json::Value answer = parsed(output);
    const std::string* found = json::stringMember(answer, member);
    return found ? *found : "(none)";
  }

  TestFolder folder;
  ShellSessionRegistry sessions;
  ToolContext context;
};

TEST_F(ShellTool, AnswersOutputAndExitStatus) {
  ToolOutput output = run("echo out; echo err >&2; exit 3");
  EXPECT_TRUE(output.failed);
  EXPECT_EQ(text(output, "state"), "completed");
  EXPECT_EQ(text(output, "output_delta"), "out\nerr\n");
  EXPECT_EQ(parsed(output).find("exit_code")->integer(), 3);
  EXPECT_EQ(output.process, (ProcessOutcome{ProcessOutcome::Kind::exitCode, 3}));
}

TEST_F(ShellTool, LongCommandIsFollowedAndStopped) {
  ToolOutput first = run("echo begun; read -t 30 x < <(sleep 30)", {{"yield_time_ms", 300}});
  EXPECT_EQ(text(first, "state"), "running");
  EXPECT_EQ(text(first, "output_delta"), "begun\n");
  std::string id = text(first, "session_id");
  ToolOutput last = call(json::Object{{"action", "stop"}, {"session_id", id}});
  EXPECT_EQ(text(last, "state"), "stopped") << last.text;
  EXPECT_FALSE(last.failed);
  EXPECT_EQ(text(call(json::Object{{"action", "interact"}, {"session_id", id}}), "state"), "stopped");
}

}  // namespace
}  // namespace tarv::shell
