// tarv ask, as users and scripts run it.
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test {
namespace {

TEST(Ask, AnswersOnStandardOutput) {
  for (Wire wire : {Wire::responses, Wire::messages, Wire::chatCompletions}) {
    ScriptedModel model({say("Hello, Ada.")});
    Tarv tarv;
    tarv.useModel(model, wire);
    const Ended ended = tarv.run({"ask", "say hello to Ada"});
    EXPECT_EQ(ended.status, 0);
    EXPECT_EQ(ended.output, "Hello, Ada.\n");
    EXPECT_EQ(ended.errors, "");
  }
}

TEST(Ask, ReadsEditsRunsAndAnswers) {
  ScriptedModel model({
      say("I look.").call("read_file", R"({"path":"greet.sh"})"),
      call("edit_file", R"({"path":"greet.sh","old_string":"Helo","new_string":"Hello"})"),
      call("shell", R"({"action":"run","command":"sh greet.sh"})"),
      say("It is mended."),
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("greet.sh", "echo Helo\n");
  const Ended ended = tarv.run({"ask", "--full-access", "mend", "greet.sh"});
  EXPECT_EQ(ended.status, 0);
  EXPECT_EQ(ended.output, "I look.\n\nIt is mended.\n");
  EXPECT_EQ(tarv.workspace.read("greet.sh"), "echo Hello\n");
  ASSERT_EQ(model.requests().size(), 4u);
  EXPECT_NE(model.request(1).toolResult().find("echo Helo"), std::string::npos);
  EXPECT_NE(model.request(3).toolResult().find("Hello"), std::string::npos) << model.request(3).toolResult();
}

}  // namespace
}  // namespace tarv::test
