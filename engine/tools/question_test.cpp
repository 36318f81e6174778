/*
 * Drives the question tool through parse, check and run, and compares the text that the model
 * would get. A lambda in context.ask plays the user, and Parent plays the agent above a subagent,
 * so no terminal or second agent is needed.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/conversation/tool_context.h"
#include "engine/tools/rows.h"
#include "engine/tools/subagent_service.h"

namespace tarv {
namespace {

using testing::HasSubstr;

// Mirrors the order of a real call: a refusal from check ends it before run. The result of run is
// dereferenced unchecked, so this suits only cases where run returns an output, not an error.
ToolOutput answerTo(ToolContext& context, std::string_view arguments) {
  auto call = tools::parseQuestion(context, arguments);
  if (auto refusal = (*call)->check(context)) return ToolOutput::failure(*refusal);
  return *(*call)->run(context);
}

// The raw string keeps \r\n and \t as JSON escapes. The options of the second question are a
// string that holds JSON, which the reader must unpack.
constexpr std::string_view twoQuestions =
    R"({"questions":[{"question":"  Pick one:\r\n\tA or B  ","options":[{"label":"A","description":" one  \n\n  two "},)"
    R"({"label":"Other"},{"label":"B"}]},{"question":"Now?","options":"[{\"label\":\"Yes\"},{\"label\":\"No\"}]"}]})";

TEST(QuestionTool, AsksTheUser) {
  ToolContext context;
  std::vector<AskQuestion> asked;
  AskAnswers answers = {{"A", "\"later\""}};
  // answers is captured by reference, so the changes further down alter what the next call gets.
  context.ask = [&](const std::vector<AskQuestion>& questions) {
    asked = questions;
    return Result<AskAnswers>(answers);
  };
  EXPECT_EQ(answerTo(context, twoQuestions).text,
            R"([{"question":"Pick one:\n    A or B","answer":"A"},{"question":"Now?","answer":"\"later\""}])");
  // Three options were sent; "Other" is left out.
  ASSERT_EQ(asked[0].options.size(), 2);
  EXPECT_EQ(asked[0].options[0].description, "one\n  two");
  // One answer is left for two questions.
  answers->pop_back();
  EXPECT_EQ(answerTo(context, twoQuestions).text, "ask_user_question failed: AnswerCountMismatch");
  answers.reset();
  EXPECT_EQ(answerTo(context, twoQuestions).text, "(user cancelled the question)");
}

TEST(QuestionTool, NamesTheMistake) {
  ToolContext context;
  // ask must be set, or run would stop before it reads the arguments. Its answer is not used, as
  // each case fails in the reader.
  context.ask = [](const std::vector<AskQuestion>&) { return Result<AskAnswers>(std::nullopt); };
  const std::pair<const char*, const char*> cases[] = {
      {"questions", "invalid arguments; provide {questions}"},
      {R"({"questions":[]})", "provide 1 to 20 questions"},
      {R"({"questions":[{"question":"a","options":[{"label":"b"}]}]})", "question 1: provide 2 to 6 options"},
      {R"({"questions":[{"question":"a","options":[{"label":"Yes"},{"label":"No"},{"label":"yes"}]}]})",
       "question 1, option 3: label repeats an earlier option; labels must be unique within a question"},
  };
  for (const auto& [arguments, mistake] : cases)
    EXPECT_EQ(answerTo(context, arguments).text, std::string("(ask_user_question: ") + mistake + ")");
}

// Stands for the agents of a run, and keeps what is sent to them.
struct Parent : SubagentService {
  Result<ToolOutput> run(const SubagentRequest& request, const ToolContext&) override {
    sent = request;
    return ToolOutput::success("{}");
  }
  SubagentRequest sent;
};

TEST(QuestionTool, TellsAtOnceWhenNobodyCanAnswerAndASubagentAsksItsParent) {
  ToolContext context;
  EXPECT_THAT(answerTo(context, twoQuestions).text, HasSubstr("ask the user freeform instead"));
  context.subagent = true;
  EXPECT_THAT(answerTo(context, twoQuestions).text, HasSubstr("this run has no way to reach it."));
  Parent parent;
  // With a service in place, the same subagent context now reaches the parent.
  context.subagents = &parent;
  EXPECT_THAT(answerTo(context, twoQuestions).text, HasSubstr("sent your question to your parent"));
  EXPECT_EQ(parent.sent.agent, "parent");
  EXPECT_THAT(parent.sent.message, HasSubstr("\n2. Now?\n   - Yes\n   - No\n"));
}

}  // namespace
}  // namespace tarv
