/*
 * Tests what the model is told about its surroundings, on repositories that put and makeRepository
 * write by hand as bare files under .git. The first test reads git facts from them, the second
 * checks the wording, escaping and order of the context texts, and the last plays a session turn
 * by turn to see when a change is announced.
 */
#include "engine/agent/context/turn_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/agent/context/context_updates.h"
#include "engine/agent/context/git_facts.h"
#include "engine/base/files/test_folder.h"

namespace tarv {
namespace {

using testing::HasSubstr;

// The name needs a slash: without one, rfind finds nothing and the whole name would become a
// folder where the file should go. A failed ASSERT leaves only this function, not the test that
// called it.
void put(const TestFolder& folder, const std::string& name, std::string_view text) {
  ASSERT_TRUE(fs::makePathRecursive(folder.path(name.substr(0, name.rfind('/')))));
  folder.write(name, text);
}

// What git itself takes for a repository.
void makeRepository(const TestFolder& folder, const std::string& name, std::string_view head) {
  put(folder, name + "/.git/HEAD", head);
  // These two bring the objects and refs folders with them, without which git does not accept the
  // folder as a repository.
  put(folder, name + "/.git/objects/info/packs", "");
  put(folder, name + "/.git/refs/heads/main", "");
}

TEST(GitFacts, ComeFromTheFilesOfACheckout) {
  TestFolder folder;
  EXPECT_FALSE(gitfacts::read(folder.path()).branch);

  makeRepository(folder, "main", "ref: refs/heads/topic/one\n");
  put(folder, "main/.git/config", "[core]\n[remote \"origin\"]\n\turl = git@github.com:us/it.git\n");
  gitfacts::Facts facts = gitfacts::read(folder.path("main"));
  EXPECT_EQ(facts.branch, "topic/one");
  EXPECT_FALSE(facts.dirty);
  ASSERT_TRUE(facts.github);
  EXPECT_EQ(facts.github->repository, "us/it");

  // A linked worktree: its own HEAD and marks, the main one's configuration.
  put(folder, "side/.git", "gitdir: ../main/.git/worktrees/side\n");
  // A commit in place of a ref means a detached HEAD, which is named by the first 12 of its 40
  // digits.
  put(folder, "main/.git/worktrees/side/HEAD", "0123456789abcdef0123456789abcdef01234567\n");
  // Counted from the folder of this file, ../.. is main/.git, whose config names the remote.
  put(folder, "main/.git/worktrees/side/commondir", "../..\n");
  // An empty file will do: that it exists is what makes the state dirty.
  put(folder, "main/.git/worktrees/side/MERGE_HEAD", "");
  facts = gitfacts::read(folder.path("side"));
  EXPECT_EQ(facts.branch, "detached:0123456789ab");
  EXPECT_TRUE(facts.dirty);
  EXPECT_TRUE(facts.github);
}

TEST(TurnContext, SaysWhereTheModelWorks) {
  TestFolder folder;
  makeRepository(folder, "a&b", "ref: refs/heads/main");
  const auto texts = turnContext::runtimeContext({.workspace = folder.path("a&b"),
                                                  .model = SessionBinding{.model = {.model = "m<1>"}},
                                                  .addedFolders = {"/srv/more"},
                                                  .permissionMode = PermissionMode::ask,
                                                  .interactive = false});
  ASSERT_EQ(texts.size(), 3u);
  // Matches the line for current_directory, since the one for workspace_root is not followed by
  // operating_system.
  EXPECT_THAT(texts[0], HasSubstr("/a&amp;b\noperating_system: linux\n"));
  EXPECT_THAT(texts[0], HasSubstr("\nmodel: m&lt;1&gt;\nprovider: gateway\neffort: auto\n"));
  // No github lines stand in between, as this repository has no config. "Runtime" begins the
  // sentence for runs without questions, which shares the first text.
  EXPECT_THAT(texts[0], HasSubstr("git_branch: main\ngit_worktree: unknown\n</tarv-turn-context>\nRuntime"));
  EXPECT_TRUE(texts[1].ends_with("- /srv/more\n"));
  EXPECT_THAT(texts[2], HasSubstr("permission mode is ask"));
}

// Each turn runs in a tarv of its own.
TEST(ContextUpdates, TellTheModelOfEveryChangeOnce) {
  std::vector<ConversationFrame> history;
  std::string told;
  for (const char* mode : {"ask", "ask", "full", "full", "full", "ask", "ask", "full"}) {
    // Made anew in each round, so all it knows of earlier turns is in the history.
    ContextUpdates context(history);
    const auto update = context.next({"folder", mode});
    told += update ? (update->contains("\nfull\n") ? 'F' : 'A') : '.';
    AnsweredTurn turn;
    turn.turn.runtimeContext = context.baseline();
    if (update) turn.turn.contextNotes.push_back({.text = *update});
    history.emplace_back(std::move(turn));
  }
  // A dot is a turn without an update. The first mode needs none, then only the switches at turns
  // 3, 6 and 8 are told, and a return to an earlier mode counts as a switch.
  EXPECT_EQ(told, "..F..A.F");
}

}  // namespace
}  // namespace tarv
