// An agent hands out work, goes on, and hears the results.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// What a subagent says to its model begins with its name.
bool asksFor(const ModelRequest& request, const std::string& agent) {
  return request.body.contains("You are the subagent \\\"" + agent + "\\\"");
}

std::string message(const std::string& agent, const std::string& text) {
  return R"({"action":"message","agent":")" + agent + R"(","message":")" + text + R"("})";
}

TEST(Subagents, AnswerTheAgentThatStartedThem) {
  ScriptedModel model({});
  model.otherwise([](const ModelRequest& request) -> ModelAnswer {
    if (asksFor(request, "reader")) {
      if (request.toolResult().empty()) return call("read_file", R"({"path":"a.txt"})");
      return say("The file says: " + std::string(request.toolResult().contains("blue") ? "blue" : "nothing"));
    }
    if (request.body.contains("The file says: blue")) return say("It is blue.");
    if (request.toolResult().empty()) return call("subagent", message("reader", "Which colour is in a.txt?"));
    return say("I have asked.");
  });
  Tarv tarv;
  tarv.useModel(model);
  tarv.workspace.write("a.txt", "blue\n");
  const Ended ended = tarv.run({"ask", "Which colour is it?"});
  EXPECT_EQ(ended.status, 0) << ended.errors;
  EXPECT_EQ(ended.output, "I have asked.\n\nIt is blue.\n");
  EXPECT_EQ(ended.errors, "reader working · Which colour is in a.txt?\n");
}

}  // namespace
}  // namespace tarv::test::e2e
