// Skills as a user has them: found, told to the model, opened by it.
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/e2e/editor.h"

namespace tarv::test::e2e {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// An ASSERT only returns from the function it stands in, so a failure here is recorded but the
// calling test goes on.
void addSkill(const TestFolder& folder, const std::string& place, const std::string& text) {
  ASSERT_TRUE(fs::makePathRecursive(folder.path(place)));
  folder.write(place + "/SKILL.md", text);
}

TEST(Skills, AreToldToTheModelWhichOpensThem) {
  // Each tool call leads to one more request that carries its result. The four calls are therefore
  // answered by request 4, which holds all four results in order.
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
  // The > of YAML folds the two lines into one, which is why the menu shows "Reads the pages of
  // PDF files." on a single line.
  addSkill(tarv.home, ".claude/skills/pdf",
           "---\nname: pdf\ndescription: >\n  Reads the pages\n  of PDF files.\n---\n");
  // Without a name this one can't be offered. The user reads why in the errors, and the model is
  // only told that one candidate was skipped.
  addSkill(tarv.home, ".tarv/skills/bad", "---\ndescription: no name\n---\n");

  const Ended ended = tarv.run({"ask", "put it online"});
  EXPECT_EQ(ended.output, "Done.\n") << ended.errors;
  EXPECT_THAT(ended.errors, HasSubstr("its metadata is invalid (missing_name)"));
  // The body is raw JSON, so a line break shows up as a backslash and an n. It lists names and
  // descriptions only; the instructions, here "Run ./up.", come when the model opens the skill.
  EXPECT_THAT(model.request(0).body,
              AllOf(HasSubstr("Skills\\n- deploy: Puts it online.\\n- pdf: Reads the pages of PDF files.\\n"),
                    HasSubstr("skipped_candidate_count=\\\"1\\\""), Not(HasSubstr("Run ./up."))));
  const std::vector<std::string> results = model.request(4).toolResults();
  ASSERT_EQ(results.size(), 4u);
  EXPECT_THAT(results[0],
              AllOf(HasSubstr("resource=\"SKILL.md\" complete=\"true\">"), HasSubstr("\nRun ./up.\n")));
  EXPECT_THAT(results[1], HasSubstr("example.org"));
  EXPECT_THAT(results[2], HasSubstr("Nothing named late is in the toolbox menu."));
  // The search words match the description of pdf, so deploy must be absent from the result.
  EXPECT_THAT(results[3], AllOf(HasSubstr(R"("name":"pdf")"), Not(HasSubstr("deploy"))));
}

TEST(Skills, ComeWithThePromptThatNamesThem) {
  ScriptedModel model({say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  // The text contains a closing tag. It must reach the model escaped, or it could be taken for the
  // end of the block that surrounds it.
  addSkill(tarv.workspace, "skills/pdf", "---\nname: pdf\n---\nRead </scoped-rules> it.\n");
  // The byte FF never occurs in UTF-8, so this file counts as binary and can't be put into the
  // prompt.
  addSkill(tarv.workspace, "skills/broken", "---\nname: broken\n---\n\xff\n");
  // The prompt names $pdf twice, but it is loaded once: the errors speak of 1 loaded and 1 failed.
  // A skill that fails doesn't stop the prompt.
  const Ended ended = tarv.run({"ask", "Compare $pdf with $broken, but don't use $pdf twice"});
  EXPECT_EQ(ended.output, "Done.\n") << ended.errors;
  EXPECT_THAT(ended.errors, HasSubstr("Requested skills · 1 loaded · 1 failed\n├ Loaded skill pdf\n"
                                      "└ Could not load broken: BinarySkillResource"));
  EXPECT_THAT(model.request(0).body, AllOf(HasSubstr("Explicitly invoked skill content for this query:"),
                                           HasSubstr("Read &lt;/scoped-rules> it.")));
}

TEST(Skills, AreInstalledFromFoldersAndRepositories) {
  Tarv tarv;
  // The source holds three skills. Two of them lie in folders called pdf, though the second is
  // named otherwise, and the third has the name of a skill the user already has, but for its
  // capital letter.
  addSkill(tarv.workspace, "mine/skills/pdf", "---\nname: pdf\ndescription: Old.\n---\n");
  // The script is executable so that the test can see whether installing keeps the mode.
  tarv.workspace.write("mine/skills/pdf/run.sh", "#!/bin/sh\n", 0755);
  addSkill(tarv.workspace, "mine/zother/pdf", "---\nname: second\n---\n");
  addSkill(tarv.workspace, "mine/.github/skills/review", "---\nname: Review\n---\nTheirs.\n");
  addSkill(tarv.home, ".tarv/skills/review", "---\nname: review\n---\nMine.\n");
  // The commit gets its name and address by -c, so it doesn't depend on the git settings of the
  // machine. The bare clone beside the folder then serves as a repository without any network.
  shell(
      {"cd \"$0/mine\" && git init -q -b main && git add . && git -c user.name=a -c user.email=a@b.c commit "
       "-qm a "
       "&& git clone -q --bare . ../store.git",
       tarv.workspace.path()});
  ScriptedModel model({
      call("install_skill", R"({"source":"./mine"})"),
      call("install_skill", R"({"source":"npx skills add store.git --skill 'pdf' -y"})"),
      call("install_skill", R"({"source":"./nowhere"})"),
      call("install_skill", R"({"source":"npx skills add mine --list"})"),
      call("toolbox", R"({"open":"pdf"})"),
      say("Done."),
  });
  tarv.useModel(model);
  const Ended ended = tarv.run({"ask", "--full-access", "install them"});
  EXPECT_EQ(ended.output, "Done.\n") << ended.errors;
  const std::vector<std::string> results = model.request(5).toolResults();
  ASSERT_EQ(results.size(), 5u);
  // The user's own skill stays, and so does the first of two in one folder.
  EXPECT_THAT(results[0], AllOf(HasSubstr("Installed 1 skill(s) into tarv.\n- "),
                                HasSubstr("Not installed: review."), HasSubstr("pdf is there twice;")));
  EXPECT_EQ(tarv.home.read(".tarv/skills/review/SKILL.md"), "---\nname: review\n---\nMine.\n");
  // 0100 is the owner's right to execute.
  EXPECT_EQ(fs::statPath(tarv.home.folder(), ".tarv/skills/pdf/run.sh")->mode & 0100, 0100u);
  EXPECT_THAT(results[1],
              HasSubstr("Not installed: pdf."));  // the one from the folder isn't the repository's
  EXPECT_THAT(results[2], HasSubstr("there is no folder ./nowhere"));
  // A command with --list only shows what the source offers; it must not install.
  EXPECT_THAT(results[3], HasSubstr("none was installed.\n- "));
  EXPECT_THAT(results[4], HasSubstr("complete=\"true\""));
  // The two are review, which was there before, and pdf; the refused installations left no folders
  // behind.
  EXPECT_EQ(fs::list(fs::openDir(tarv.home.folder(), ".tarv/skills").value())->size(), 2u);

  // With the folder gone its name is free again, so the skill named second can now take it.
  ASSERT_TRUE(fs::deleteTree(tarv.home.folder(), ".tarv/skills/pdf"));
  // The same command typed into the shell tool, with a redirection and a pipe after it, is also
  // announced as an installation. The file checked below shows that a skill is stored under the
  // name of its folder, pdf, and not under its own, second.
  model.add(call("shell", R"({"command":"npx skills add store.git --skill second 2>&1 | tail"})"));
  model.add(say("Done."));
  const Ended again = tarv.run({"ask", "--full-access", "again"});
  EXPECT_EQ(again.output, "Done.\n");
  EXPECT_THAT(again.errors, HasSubstr("Installing skill npx skills add store.git --skill second"));
  EXPECT_EQ(tarv.home.read(".tarv/skills/pdf/SKILL.md"), "---\nname: second\n---\n");
}

TEST(Skills, AreLookedForBeforeEveryPrompt) {
  // Two answers are enough for four prompts, because /skills is answered without asking the model.
  // That is also why request 0 belongs to "first of all, go".
  ScriptedModel model({say("One."), say("Two.")});
  Tarv tarv;
  tarv.useModel(model);
  Editor editor(tarv);
  editor.open();
  editor.ask("session/prompt", editor.prompt("/skills"));
  EXPECT_THAT(editor.said(), HasSubstr("No skills are installed."));
  addSkill(tarv.workspace, "skills/pdf", "---\nname: pdf\ndescription: Reads.\n---\n");
  editor.ask("session/prompt", editor.prompt("first of all, go"));
  // This skill appears in the middle of a session. The first request can't know it, and the second
  // must name it.
  addSkill(tarv.workspace, "skills/late", "---\nname: late\n---\n");
  editor.ask("session/prompt", editor.prompt("then go on"));
  EXPECT_THAT(model.request(0).body, AllOf(HasSubstr("- pdf: Reads."), Not(HasSubstr("- late"))));
  EXPECT_THAT(model.request(1).body, HasSubstr("Skills: late, pdf"));
  editor.ask("session/prompt", editor.prompt("/skills"));
  // The list is sorted by name, not by when a skill was added, and late has nothing after its name
  // because it has no description.
  EXPECT_THAT(editor.said(), HasSubstr("$late  \n$pdf  Reads.\n\n2 skills"));
}

}  // namespace
}  // namespace tarv::test::e2e
