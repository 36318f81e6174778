#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/code/line_writer.h"
#include "engine/code/rows.h"
#include "engine/conversation/tool_context.h"

namespace tarv::code_tools {
namespace {

std::string answerTo(std::string_view arguments) {
  ToolContext context;
  auto call = parseUpdatePlan(context, arguments);
  return call ? (*call)->run(context)->text : "refused: " + call.error().text;
}

TEST(UpdatePlan, ShowsThePlanAndWhatIsMissing) {
  EXPECT_EQ(answerTo(R"({"plan":[{"step":" Read\tit ","status":"completed"},)"
                     R"({"step":"Mend it","status":"in_progress"},{"step":"Test it","status":"pending"}],)"
                     R"("explanation":"Now\u202e it"})"),
            "Plan updated: 1/3 done\nNow\\u{202e} it\n[x] Read\\x09it\n[>] Mend it\n[ ] Test it\n");
  EXPECT_THAT(answerTo(R"({"plan":[{"step":"a","status":"completed"}],"explanation":null})"),
              testing::EndsWith("[x] a\nEvery step is done.\n"));
  EXPECT_THAT(answerTo(R"({"plan":[{"step":"a","status":"pending"}]})"),
              testing::EndsWith("No step is in_progress; mark the one you start next.\n"));
}

TEST(UpdatePlan, NamesTheMistake) {
  const std::pair<const char*, const char*> cases[] = {
      {"[]", "arguments must be an object"},
      {"{}", "requires array field \"plan\""},
      {R"({"plan":[]})", "field \"plan\" must list at least one step"},
      {R"({"plan":[{"step":"a","status":"in_progress"},{"step":"b","status":"in_progress"},{"step":"c"}]})",
       "step 3 needs a \"status\": pending, in_progress, or completed"},
      {R"({"plan":[{"step":"a","status":"in_progress"},{"step":"b","status":"in_progress"}]})",
       "allows at most one step in_progress at a time; 2 are"},
      {R"({"plan":[{"step":"a","status":"Done"}]})",
       "step 1 \"status\" must be pending, in_progress, or completed"},
  };
  for (const auto& [arguments, mistake] : cases)
    EXPECT_EQ(answerTo(arguments), std::string("refused: update_plan ") + mistake);
}

TEST(LineWriter, CutsBetweenCharactersAndShowsWhatIsHidden) {
  const auto line = [](std::string_view text, std::size_t budget) {
    std::string out;
    writeClippedLine(out, text, budget);
    return out;
  };
  EXPECT_EQ(line("a\tb\r", 9), "a\tb\n");
  EXPECT_EQ(line("a\xe2\x82\xac", 3), "a...\n");
  EXPECT_EQ(line("a\rb\x1b\xff\xe2\x80\x8b", 99), "a\\x0db\\x1b\\xff\\u{200b}\n");
}

}  // namespace
}  // namespace tarv::code_tools
