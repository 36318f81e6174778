/*
 * Clones with the real git from a small repository made on the spot, and checks which files
 * arrive, that no hook runs, and that a time limit or a cancel ends a run that hangs. The fixture
 * points HOME and git's global settings into its own folder before it calls git, then makes one
 * commit on main and one on `more`. `get` starts with an empty target each time.
 */
#include "engine/base/git/clone.h"

#include <gtest/gtest.h>

#include <thread>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"

namespace tarv::git {
namespace {

using Kind = CloneFailure::Kind;

class Clone : public testing::Test {
 protected:
  Clone() {
    setenv("HOME", test.path().c_str(), 1);
    setenv("GIT_CONFIG_GLOBAL", test.path("config").c_str(), 1);
    // What the user's own repositories get: a hook that would run with each checkout.
    test.write("config",
               "[init]\ntemplateDir = " + test.path("template") + "\n[user]\nname = a\nemail = a@b\n");
    EXPECT_TRUE(fs::makePathRecursive(test.path("template/hooks")));
    // Git skips a hook that is not executable, so without mode 0755 the test would prove nothing.
    test.write("template/hooks/post-checkout", "#!/bin/sh\ntouch '" + test.path("ran") + "'\n", 0755);
    first = shell(
        "git init -q -b main store && cd store && echo one > notes && git add . && "
        "git commit -qm one && git rev-parse HEAD");
    // Goes back to main at the end, so that a clone without a ref gets the first commit.
    second = shell(
        "cd store && git checkout -qb more && echo two > notes && git commit -qam two && "
        "git rev-parse HEAD && git checkout -q main");
    // The checkouts just made ran the hook in the store; its trace must go before a clone is
    // tested.
    EXPECT_TRUE(fs::deleteTree(test.folder(), "ran"));
  }

  ~Clone() override {
    for (const char* name : {"HOME", "GIT_CONFIG_GLOBAL", "GIT_SSH_COMMAND"}) unsetenv(name);
  }

  std::string shell(const std::string& command) const {
    const auto ended = process::run({{.arguments = {"/bin/sh", "-c", command}, .folder = test.path()}});
    EXPECT_TRUE(ended && ended->succeeded()) << command << (ended ? ended->errorOutput : "");
    // Cuts off the line break after the 40 digits of the id.
    return ended ? ended->output.substr(0, 40) : "";
  }
  auto get(const CloneSource& source, const CancelToken& cancel = {}) const {
    EXPECT_TRUE(fs::deleteTree(test.folder(), "copy") && fs::makeDir(test.folder(), "copy"));
    return clone(test.path("copy"), source, cancel);
  }

  TestFolder test;
  std::string first, second;
};

TEST_F(Clone, GetsTheFilesAndRunsNothing) {
  const std::string address = "file://" + test.path("store");
  struct Case {
    std::optional<std::string> ref;
    std::string commit, notes;
  };
  // The cases take the default branch, a branch by name, and a full id, which needs the extra
  // fetch and checkout.
  for (const Case& one : {Case{{}, first, "one\n"}, {"more", second, "two\n"}, {second, second, "two\n"}}) {
    const auto commit = get({.address = address, .ref = one.ref});
    ASSERT_TRUE(commit) << describe(commit.error(), "store");
    EXPECT_EQ(*commit, one.commit);
    EXPECT_EQ(test.read("copy/notes"), one.notes);
    EXPECT_FALSE(fs::exists(test.folder(), "copy/.git") || fs::exists(test.folder(), "ran"));
  }
  const auto none = get({.address = address, .ref = "none"});
  EXPECT_EQ(none.error().kind, Kind::failed);
  EXPECT_TRUE(none.error().message.contains("none")) << none.error().message;
}

TEST_F(Clone, EndsWithItsTimeAndWithTheUsersPatience) {
  // Git appends the host and its command to this text and hands it to a shell; they end up behind
  // ":", which ignores them, so that sleep runs alone.
  setenv("GIT_SSH_COMMAND", "sleep 60; :", 1);
  EXPECT_EQ(get({.address = "ssh://host/x", .limitMs = 200}).error().kind, Kind::timedOut);
  CancelSource cancel;
  std::thread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    cancel.cancel();
  });
  const std::int64_t start = clock::monotonicMs();
  EXPECT_EQ(get({.address = "ssh://host/x"}, cancel.token()).error().kind, Kind::cancelled);
  // Far below both the 60 seconds of sleep and the default limit, so only the cancel can have
  // ended the run.
  EXPECT_LT(clock::monotonicMs() - start, 30'000);
  user.join();
}

}  // namespace
}  // namespace tarv::git
