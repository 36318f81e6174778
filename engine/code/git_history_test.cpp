/*
 * Builds real repositories in a test folder with the installed git and checks what git_history
 * answers about them. The fixture's helpers run git directly to set up commits, while history goes
 * through the tool itself. The first test walks one folder from no repository to two commits, so
 * its steps depend on their order. The second fills the repository's settings with commands that
 * would leave a file behind and checks that the tool starts none of them.
 */
#include "engine/base/system/process.h"
#include "engine/code/testing.h"

namespace tarv::code_tools {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

struct GitHistory : ToolTest {
  void git(std::vector<std::string> arguments) const {
    // The name and address come with the command, so commits work on a machine where git has no
    // user set up. The patterns below rely on the name Ada.
    arguments.insert(arguments.begin(), {"/usr/bin/git", "-c", "user.name=Ada", "-c", "user.email=a@b"});
    process::RunOptions options;
    options.arguments = std::move(arguments);
    options.folder = folder.path();
    const auto result = process::run(options);
    // A failed ASSERT leaves just this helper; the test that called it is marked as failed but
    // runs on.
    ASSERT_TRUE(result && result->succeeded()) << (result ? result->errorOutput : "");
  }
  void commit(const std::string& message) const {
    git({"add", "."});
    git({"commit", "-qm", message});
  }
  std::string history(std::string_view arguments) { return run(parseGitHistory, arguments); }
};

TEST_F(GitHistory, ShowsCommitsAndWhoChangedLines) {
  EXPECT_EQ(history("{}"), "git_history: . is not in a git repository.");
  git({"init", "-q"});
  EXPECT_EQ(history("{}"), "git_history: git has no history for .. The repository may have no commits yet.");
  (void)fs::makePathRecursive(folder.path("src"));
  // The star is part of the file's name. Read as a pattern it would match ab.c as well, and the
  // Second commit would then show up in this file's history.
  folder.write("src/a*.c", "one\ntwo\n");
  folder.write("src/ab.c", "x\n");
  commit("First");
  folder.write("src/ab.c", "y\n");
  commit("Second");

  // Git lists the newest commit first, hence second before first in the next check.
  const std::string first = "[0-9a-f]+ [0-9-]+ Ada: First\n", second = "[0-9a-f]+ [0-9-]+ Ada: Second\n";
  EXPECT_THAT(history("{}"), MatchesRegex("\\[git\\] commits to \\.\n" + second + first));
  EXPECT_THAT(history(R"({"limit":1,"path":"src","start_line":null})"),
              MatchesRegex("\\[git\\] commits to src\n" + second));
  EXPECT_THAT(history(R"({"path":"src/a*.c"})"), MatchesRegex("\\[git\\] commits to src/a\\*\\.c\n" + first));
  // Git may put a caret before the hash of a commit that has no parent, so the pattern allows one.
  EXPECT_THAT(history(R"({"path":"src/a*.c","start_line":2})"),
              MatchesRegex("\\[git\\] blame of src/a\\*\\.c\n\\^?[0-9a-f]+ \\(Ada [0-9-]+ 2\\) two\n"));

  // Never added to git: log has nothing to tell and succeeds, while blame fails on the same file.
  folder.write("new.c", "x\n");
  EXPECT_EQ(history(R"({"path":"new.c"})"), "[git] no commits touched new.c\n");
  EXPECT_EQ(
      history(R"({"path":"new.c","start_line":1})"),
      "git_history: git cannot blame new.c. It may not be committed yet, or start_line may be past its end.");
  EXPECT_EQ(history(R"({"path":"src","start_line":1})"),
            "git_history: src is a folder. start_line needs a file.");
  EXPECT_EQ(history(R"({"start_line":0})"), "git_history field \"start_line\" must be at least 1");
  EXPECT_EQ(history(R"({"limit":"3"})"), "git_history field \"limit\" must be an integer");
}

TEST_F(GitHistory, StartsNoProgramOfTheRepository) {
  git({"init", "-q"});
  folder.write("a.c", "one\n");
  // Ties every file to the filter and diff driver named evil, whose commands are set further down.
  folder.write(".gitattributes", "* filter=evil diff=evil\n");
  commit("First");
  // Leaves the file ran behind when started, then passes its input on as a working filter would.
  // The settings come after the commit so that the fixture's own git add cannot start it.
  const std::string touch = "touch " + folder.path("ran") + "; cat";
  for (const char* key :
       {"filter.evil.clean", "filter.evil.smudge", "filter.evil.process", "diff.evil.textconv",
        "diff.evil.command", "core.fsmonitor", "core.pager", "gpg.program", "diff.external"})
    git({"config", key, touch});
  // Asks log to check signatures, which is the work that gpg.program would be started for.
  git({"config", "log.showSignature", "true"});
  // The changed file makes blame read the working copy, where the clean filter would come into
  // play.
  folder.write("a.c", "two\n");
  EXPECT_THAT(history(R"({"path":"a.c"})"), HasSubstr("Ada: First"));
  EXPECT_THAT(history(R"({"path":"a.c","start_line":1})"), HasSubstr("two"));
  EXPECT_FALSE(fs::exists(folder.folder(), "ran"));
}

}  // namespace
}  // namespace tarv::code_tools
