// The user's hooks, as real scripts around real turns.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/system/clock.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string command(std::string_view action) {
  json::Value arguments{json::Object{}};
  arguments.set("action", "run");
  arguments.set("command", action);
  return json::toText(arguments);
}

// A hook file with one hook for each event.
std::string hooksFor(std::initializer_list<std::array<std::string, 3>> eventMatcherCommand) {
  json::Value events{json::Object{}};
  for (const auto& [event, matcher, line] : eventMatcherCommand) {
    json::Object hook{{"type", "command"}, {"command", line}, {"timeout", 5}};
    json::Object group{{"matcher", matcher}, {"hooks", json::Array{json::Value(std::move(hook))}}};
    if (!events.find(event)) events.set(event, json::Array{});
    events.find(event)->array()->push_back(std::move(group));
  }
  return json::toText(json::Object{{"hooks", std::move(events)}});
}

struct HookedTarv : Tarv {
  explicit HookedTarv(const ScriptedModel& model) {
    useModel(model);
    set("experimental", json::Object{{"hooks", true}});
    (void)fs::makeDir(workspace.folder(), ".tarv");
    (void)fs::makeDir(workspace.folder(), "bin");
  }
  void project(const std::string& text) const { workspace.write(".tarv/hooks.json", text); }
  void trust() const {
    const Ended ended = run({"hook", "trust"});
    EXPECT_EQ(ended.status, 0) << ended.output << ended.errors;
  }
  Ended ask() const { return run({"ask", "--full-access", "go"}); }
};

constexpr const char* guardInPython = R"(import json, sys
call = json.load(sys.stdin)
assert call["hook_event_name"] == "PreToolUse"
if "forbidden" in call["tool_input"]["command"]:
    print("not that file", file=sys.stderr)
    sys.exit(2)
print(json.dumps({"hookSpecificOutput": {"hookEventName": "PreToolUse", "updatedInput":
    {"action": "run", "command": call["tool_input"]["command"].replace("rough", "gentle")}}}))
)";

constexpr const char* censorInNode = R"(let text = "";
process.stdin.on("data", (part) => (text += part));
process.stdin.on("end", () => {
  const call = JSON.parse(text);
  const output = JSON.stringify(call.tool_response).replaceAll("hunter2", "*****");
  console.log(JSON.stringify({ hookSpecificOutput: { updatedToolOutput: output, additionalContext: "censored" } }));
});
)";

TEST(Hooks, ScriptsGuardChangeAndCensorCalls) {
  ScriptedModel model({call("shell", command("cat forbidden.txt")), call("shell", command("echo rough")),
                       call("shell", command("echo hunter2")), say("Done.")});
  HookedTarv tarv(model);
  tarv.workspace.write("bin/guard.py", guardInPython);
  tarv.workspace.write("bin/censor.js", censorInNode);
  tarv.project(hooksFor({{"PreToolUse", "Bash", "python3 bin/guard.py"},
                         {"PostToolUse", "shell", "node bin/censor.js"},
                         {"UserPromptSubmit", "", "echo the branch is frozen"}}));
  tarv.trust();
  const Ended ended = tarv.ask();
  EXPECT_EQ(ended.status, 0) << ended.errors;
  EXPECT_EQ(ended.output, "Done.\n");
  EXPECT_THAT(ended.errors, HasSubstr("blocked shell: not that file"));
  ASSERT_EQ(model.requests().size(), 4u);
  EXPECT_THAT(model.request(0).body, HasSubstr("the branch is frozen"));
  EXPECT_THAT(model.request(1).toolResult(), HasSubstr("not that file"));
  EXPECT_THAT(model.request(2).toolResult(), HasSubstr("gentle"));
  EXPECT_THAT(model.request(3).toolResult(), HasSubstr("*****"));
  EXPECT_THAT(model.request(3).toolResult(), Not(HasSubstr("hunter2")));
  EXPECT_THAT(model.request(3).body, HasSubstr("censored"));
  EXPECT_THAT(tarv.run({"hook", "log"}).output, HasSubstr("reason: not that file"));
}

}  // namespace
}  // namespace tarv::test::e2e
