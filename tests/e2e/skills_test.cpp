// Skills as a user has them: found, told to the model, opened by it.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

void addSkill(const TestFolder& folder, const std::string& place, const std::string& text) {
  ASSERT_TRUE(fs::makePathRecursive(folder.path(place)));
  folder.write(place + "/SKILL.md", text);
}

TEST(Skills, AreToldToTheModelWhichOpensThem) {
  ScriptedModel model({
      call("toolbox", R"({"open":"deploy"})"),
      call("toolbox", R"({"open":"deploy","resource":"hosts.txt"})"),
      call("toolbox", R"({"open":"late"})"),
      call("toolbox", R"({"search":"pages of pdf"})"),
      say("Done."),
  });
  Tarv tarv;
  tarv.useModel(model);
  addSkill(tarv.workspace, ".tarv/skills/deploy",
           "---\nname: deploy\ndescription: Puts it online.\n---\nRun ./up.\n");
  tarv.workspace.write(".tarv/skills/deploy/hosts.txt", "example.org\n");
  addSkill(tarv.home, ".claude/skills/pdf",
           "---\nname: pdf\ndescription: >\n  Reads the pages\n  of PDF files.\n---\n");
  addSkill(tarv.home, ".tarv/skills/bad", "---\ndescription: no name\n---\n");

  const Ended ended = tarv.run({"ask", "put it online"});
  EXPECT_EQ(ended.output, "Done.\n") << ended.errors;
  EXPECT_THAT(ended.errors, HasSubstr("its metadata is invalid (missing_name)"));
  EXPECT_THAT(model.request(0).body,
              AllOf(HasSubstr("Skills\\n- deploy: Puts it online.\\n- pdf: Reads the pages of PDF files.\\n"),
                    HasSubstr("skipped_candidate_count=\\\"1\\\""), Not(HasSubstr("Run ./up."))));
  const std::vector<std::string> results = model.request(4).toolResults();
  ASSERT_EQ(results.size(), 4u);
  EXPECT_THAT(results[0],
              AllOf(HasSubstr("resource=\"SKILL.md\" complete=\"true\">"), HasSubstr("\nRun ./up.\n")));
  EXPECT_THAT(results[1], HasSubstr("example.org"));
  EXPECT_THAT(results[2], HasSubstr("Nothing named late is in the toolbox menu."));
  EXPECT_THAT(results[3], AllOf(HasSubstr(R"("name":"pdf")"), Not(HasSubstr("deploy"))));
}

}  // namespace
}  // namespace tarv::test::e2e
