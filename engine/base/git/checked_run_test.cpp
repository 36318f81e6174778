/*
 * Puts a shell script in git's place to bring about the kinds of failure at will, then tries the
 * path and id checks on texts that pass and texts that don't.
 */
#include "engine/base/git/checked_run.h"

#include <gtest/gtest.h>

#include "engine/base/system/clock.h"

namespace tarv::git {
namespace {

// "sh" stands in for git.
auto run(const std::string& script, const RunOptions& options = {}, const std::string& input = {}) {
  return runChecked({"/bin/sh", "-c", script}, "/", {}, options, input);
}

TEST(CheckedRun, GivesTheOutputOrTheReason) {
  using Kind = RunFailure::Kind;
  // cat hands back its input, so this also shows that the input arrives and that the two outputs
  // stay apart.
  EXPECT_EQ(run("cat; echo b >&2", {}, "a")->output, "a");
  EXPECT_EQ(run("cat; echo b >&2", {}, "a")->errorOutput, "b\n");
  const auto failed = run("echo a; echo b >&2; exit 3");
  EXPECT_EQ(failed.error().kind, Kind::exitStatus);
  EXPECT_EQ(failed.error().errorOutput, "b\n");
  // "$$" is the shell's own process id: it kills itself and leaves no exit status.
  EXPECT_EQ(run("kill -9 $$").error().kind, Kind::abnormalExit);
  // The limit itself is still allowed: 3 bytes pass, the fourth fails.
  EXPECT_TRUE(run("printf 123", {.maxOutput = 3}));
  EXPECT_EQ(run("printf 1234", {.maxOutput = 3}).error().kind, Kind::outputTooLarge);
  EXPECT_EQ(run("sleep 60", {.deadlineMs = clock::monotonicMs() + 100}).error().kind, Kind::timedOut);
  // By the time runChecked looks, nothing is left of this deadline, so no process starts; the 100
  // ms above run out while one is running.
  EXPECT_EQ(run("exit 0", {.deadlineMs = clock::monotonicMs()}).error().kind, Kind::timedOut);
  CancelSource cancel;
  cancel.cancel();
  EXPECT_EQ(run("exit 0", {.cancel = cancel.token()}).error().kind, Kind::cancelled);
  EXPECT_EQ(runChecked({"/no/git"}, "/", {}).error().kind, Kind::startFailed);
}

TEST(CheckedRun, KnowsWhatGitMayBeHanded) {
  for (const char* path : {"a", "a/b", ".gitignore", "a/..b"}) EXPECT_TRUE(isSafePath(path)) << path;
  for (const char* path : {"", "/a", "a/", "a//b", "./a", "a/../b", ".git/config", "sub/.Git"})
    EXPECT_FALSE(isSafePath(path)) << path;
  EXPECT_TRUE(isObjectId(std::string(40, 'a')));
  EXPECT_FALSE(isObjectId(std::string(41, 'a')));
  EXPECT_FALSE(isObjectId(std::string(40, 'A')));
}

}  // namespace
}  // namespace tarv::git
