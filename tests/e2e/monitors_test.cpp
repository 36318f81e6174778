// A monitor watches a command, wakes the agent, and leaves nothing behind.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

const std::string start =
    R"({"action":"start","command":"echo $$ > pid; sleep 2.5; echo deployed; sleep 600","until":"^deployed"})";

void watch(Tarv& tarv, ScriptedModel& model) {
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    if (request.body.contains("until matched")) return say("It is deployed.");
    if (request.toolResult().empty()) return call("monitor", start);
    return say("I watch.");
  });
  tarv.useModel(model);
  tarv.set("experimental", json::Object{{"monitor", true}});
}

bool runs(const Tarv& tarv) {
  return shell({"kill -0 $(cat \"$0\"/pid) 2>/dev/null && echo yes", tarv.workspace.path()}) == "yes\n";
}

TEST(Monitors, WakeTheAgentOfTarvAsk) {
  ScriptedModel model({});
  Tarv tarv;
  watch(tarv, model);
  const Ended ended = tarv.run({"ask", "--full-access", "Tell me when it is deployed."});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  EXPECT_EQ(ended.output, "I watch.\n\nIt is deployed.\n");
  EXPECT_FALSE(runs(tarv));
}

TEST(Monitors, WakeTheAgentOfAnEditorAndEndWithACancel) {
  ScriptedModel model({});
  Tarv tarv;
  watch(tarv, model);
  Editor client(tarv, {"--full-access"});
  client.open();
  client.ask("session/prompt", client.prompt("Tell me when it is deployed."));
  EXPECT_THAT(client.said(), HasSubstr("It is deployed."));

  ScriptedModel other(
      {call("monitor", R"({"action":"start","command":"echo $$ > pid; sleep 600"})"), say("I watch.")});
  Tarv second;
  watch(second, other);
  Editor editor(second, {"--full-access"});
  editor.open();
  const std::int64_t prompt = editor.request("session/prompt", editor.prompt("Watch it."));
  while (!editor.said().contains("I watch.")) ASSERT_FALSE(editor.next().isNull());
  EXPECT_TRUE(runs(second));
  editor.notify("session/cancel", editor.withSession());
  EXPECT_THAT(json::toText(editor.answer(prompt)), HasSubstr("cancelled"));
  EXPECT_FALSE(runs(second));
}

}  // namespace
}  // namespace tarv::test::e2e
