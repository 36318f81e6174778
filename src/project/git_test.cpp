/*
 * Tests the reading and changing of repositories with the real git program in a temporary folder.
 * The fixture makes a fresh repository for each test and runs git directly for the setup, so that
 * the code under test is not needed to prepare its own cases. Most checks go through changes(),
 * which shortens a state to one line per file.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "src/project/git.h"
#include "src/project/git_actions.h"
#include "src/project/git_state.h"

namespace tarv::project {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The name and address are set in the repository itself, since git refuses to commit without an
// identity and the machine may have none.
class GitProject : public testing::Test {
 protected:
  GitProject() {
    git({"init", "-q", "-b", "main"});
    git({"config", "user.name", "Ada"});
    git({"config", "user.email", "ada@example.org"});
  }
  void git(std::vector<std::string> arguments) {
    process::RunOptions options;
    options.arguments = std::move(arguments);
    options.arguments.insert(options.arguments.begin(), "git");
    options.folder = folder_.path();
    const auto result = process::run(options);
    // A failed assertion leaves just this helper, not the test that called it; the test is still
    // marked as failed.
    ASSERT_TRUE(result && result->succeeded()) << (result ? result->errorOutput : "");
  }
  void commit(const char* message) {
    git({"add", "-A"});
    git({"commit", "-q", "-m", message});
  }
  void make_folder(std::string_view name) { ASSERT_TRUE(fs::makeDir(folder_.folder(), name)); }
  // "status path +added -removed"
  std::vector<std::string> changes(const std::string& folder) {
    // Leaves out the patch text, which depends on details that most cases don't care about.
    std::vector<std::string> lines;
    for (const ProjectChange& change : project_git_state(folder).files) {
      lines.push_back(change.status + " " + change.path + " +" + std::to_string(change.added) + " -" +
                      std::to_string(change.removed));
    }
    return lines;
  }

  TestFolder folder_;
};

TEST_F(GitProject, TellsWhatChanged) {
  // The last line has no newline and must count all the same.
  folder_.write("new.txt", "one\ntwo");
  EXPECT_THAT(changes(folder_.path()), ElementsAre("?? new.txt +2 -0"));
  git({"add", "new.txt"});
  // There is no HEAD to compare with yet, so the numbers come from the diff against the empty
  // tree.
  EXPECT_THAT(changes(folder_.path()), ElementsAre("A new.txt +2 -0")) << "before the first commit";
  make_folder("sub");
  // The name has a letter beyond ASCII and a space, which git treats specially in diffs. The line
  // "-- old" will look like a file header once it is removed.
  folder_.write("sub/ä b.txt", "a\n-- old\nc\n");
  folder_.write("gone.txt", "x\n");
  commit("First");
  EXPECT_THAT(changes(folder_.path()), ElementsAre());

  // Also for a user with other habits.
  git({"config", "diff.noprefix", "true"});
  // Colour codes or a branch line in the output would upset the parsers if the commands didn't
  // override these settings.
  git({"config", "color.ui", "always"});
  git({"config", "status.branch", "true"});
  folder_.write("sub/ä b.txt", "a\nnew\nc\n");
  ASSERT_TRUE(fs::deleteFile(folder_.folder(), "gone.txt"));
  EXPECT_THAT(changes(folder_.path()), ElementsAre("D gone.txt +0 -1", "M sub/ä b.txt +1 -1"));
  // Seen from the subfolder, the file at the top is gone from the list and the path loses its
  // "sub/".
  EXPECT_THAT(changes(folder_.path("sub")), ElementsAre("M ä b.txt +1 -1"));
  // The "a" after the second "@@" is the nearby line that git adds to a hunk's header. "--- old"
  // is the minus sign plus the line "-- old".
  EXPECT_EQ(project_git_state(folder_.path("sub")).files[0].patch, "@@ -2 +2 @@ a\n--- old\n+new");
}

TEST_F(GitProject, LookingStartsNothingThatTheRepositoryNames) {
  folder_.write("a.txt", "one\n");
  folder_.write(".gitattributes", "*.txt filter=evil diff=evil\n");
  commit("First");
  // A program that gets started leaves the file "started" behind. The "cat" passes its input on,
  // so that the command could also serve as a filter.
  const std::string touch = "touch " + folder_.path("started") + "; cat";
  for (const char* key : {"core.fsmonitor", "diff.external", "filter.evil.clean", "filter.evil.process",
                          "diff.evil.textconv", "diff.evil.command"}) {
    // These are set after the commit, as the plain git of the fixture would run them.
    git({"config", key, touch});
  }
  // With its command emptied and this left at true, git would fail on the file and the list would
  // come back wrong.
  git({"config", "filter.evil.required", "true"});
  // New content makes git compare the file, which is when filters and diff programs would run.
  folder_.write("a.txt", "two\n");
  EXPECT_THAT(changes(folder_.path()), ElementsAre("M a.txt +1 -1"));
  EXPECT_FALSE(fs::exists(folder_.folder(), "started"));
}

TEST_F(GitProject, CommitsOnlyTheFolder) {
  make_folder("sub");
  folder_.write("a.txt", "one\n");
  folder_.write("sub/b.txt", "one\n");
  commit("First");
  folder_.write("a.txt", "two\n");
  folder_.write("sub/b.txt", "two\n");
  // Git's first line after a commit holds the message, so finding it there shows that the commit
  // was made.
  EXPECT_THAT(commit_all(folder_.path("sub"), "Second").value_or(""), HasSubstr("Second"));
  EXPECT_THAT(changes(folder_.path()), ElementsAre("M a.txt +1 -1"));
  // The folder has nothing left to commit, and the change beside it must not be taken in instead.
  EXPECT_FALSE(commit_all(folder_.path("sub"), "Nothing"));
}

TEST_F(GitProject, SwitchesBranchesAndLosesNothing) {
  make_folder("docs");
  folder_.write("docs/a.txt", "one\n");
  commit("First");
  ASSERT_TRUE(checkout_new_branch(folder_.path(), "zeta"));
  git({"branch", "tarv/fix"});
  git({"branch", "feature"});
  // By name alone "feature" would be first. The ranks are 0 for the current "zeta", 1 for "main",
  // 2 for "tarv/fix" and 3 for "feature".
  EXPECT_THAT(project_git_state(folder_.path()).branches, ElementsAre("zeta", "main", "tarv/fix", "feature"));
  folder_.write("docs/a.txt", "unsaved\n");
  // Without the "--", git would take "docs" for a path and restore the file in it, losing the
  // unsaved text.
  EXPECT_FALSE(switch_branch(folder_.path(), "docs")) << "a folder, no branch";
  EXPECT_EQ(folder_.read("docs/a.txt"), "unsaved\n");
  // Both branches point to the same commit, so git carries the unsaved change along and doesn't
  // refuse.
  ASSERT_TRUE(switch_branch(folder_.path(), "main"));
  EXPECT_EQ(project_git_state(folder_.path()).current_branch, "main");
}

TEST_F(GitProject, SuggestsWhatSuitsTheProject) {
  folder_.write("Cargo.toml", "");
  // "react" stands first, yet "next" must win.
  folder_.write("package.json", R"({"scripts": {"test": "x"}, "dependencies": {"react": "1", "next": "2"}})");
  make_folder("docs");
  commit("Add a parser for configuration files with comments");
  std::vector<std::string> titles;
  for (const TaskSuggestion& suggestion : project_git_state(folder_.path()).suggestions)
    titles.push_back(suggestion.title);
  // The commit gives 1 title, Cargo 2, Next.js 2 and the scripts 1, which fills the list of 6, so
  // "docs" gets none. The subject is cut to 39 characters plus three dots.
  EXPECT_THAT(titles, ElementsAre("Review recent commit: Add a parser for configuration files wi...",
                                  "Run cargo test in the Rust workspace", "Audit Cargo.toml dependencies",
                                  "Inspect Next.js mobile layout & performance",
                                  "Audit Next.js routes and handlers", "Run project test and lint scripts"));
}

}  // namespace
}  // namespace tarv::project
