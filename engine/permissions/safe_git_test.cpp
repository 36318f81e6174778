// Git that nobody agreed to, with real repositories.
#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/git/safe_git.h"
#include "engine/base/system/process.h"
#include "engine/permissions/command_check.h"

namespace tarv::permissions {
namespace {

class SafeGitTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!git::locate()) GTEST_SKIP() << "git is not installed";
    program("evil", "#!/bin/sh\n: > " + folder.path("hit") + "\n");
    create("project");
  }

  void program(const std::string& name, const std::string& text) const { folder.write(name, text, 0700); }
  std::string shell(const std::string& command, const std::string& place) const {
    const env::Map environment{{"PATH", "/usr/bin:/bin"},   {"HOME", folder.path()},
                               {"GIT_AUTHOR_NAME", "a"},    {"GIT_AUTHOR_EMAIL", "a@b"},
                               {"GIT_COMMITTER_NAME", "a"}, {"GIT_COMMITTER_EMAIL", "a@b"},
                               {"GIT_CONFIG_NOSYSTEM", "1"}};
    auto result = process::run({{.arguments = {"/bin/bash", "-c", command},
                                 .folder = folder.path(place),
                                 .environment = environment}});
    return result ? result->output + result->errorOutput : "(not started)";
  }
  // With one commit, a file that has changed since, and one that is new.
  void create(const std::string& name) const {
    (void)fs::makeDir(folder.folder(), name, 0700);
    shell("git init -q -b main && echo one > a.txt && git add . && git commit -qm First", name);
    folder.write(name + "/a.txt", "two\n");
    folder.write(name + "/new.txt", "new\n");
  }
  void set(const std::string& settings) const { shell(settings, "project"); }

  // What the commands say, as auto mode runs them.
  std::string read(std::string_view command, const std::string& place = "project") const {
    const CommandCheck check = checkCommand(command, folder.path(place), writable);
    return check.command.empty() ? std::string(riskReasonName(check.reason)) : shell(check.command, place);
  }
  void expectReadable(const std::string& place = "project") const {
    EXPECT_EQ(read("git status --short", place), " M a.txt\n?? new.txt\n");
    EXPECT_EQ(read("git diff --name-only | cat", place), "a.txt\n");
    EXPECT_EQ(read("git diff --shortstat", place), " 1 file changed, 1 insertion(+), 1 deletion(-)\n");
    EXPECT_TRUE(read("git log --oneline -5", place).ends_with("First\n"));
    EXPECT_EQ(read("git status -s a.txt && git status -s new.txt 2>&1", place), " M a.txt\n?? new.txt\n");
    EXPECT_FALSE(fs::exists(folder.folder(), "hit"));
  }

  const TestFolder folder;
  const std::vector<std::string> writable{folder.path("project")};
};

TEST_F(SafeGitTest, OrdinaryRepositoriesCanBeRead) {
  expectReadable();
  for (const char* settings :
       {"git config core.hooksPath .husky/_; mkdir -p .git/info .husky/_; echo .husky > .git/info/exclude",
        "git config fetch.prune true; git config core.editor vim; git config core.sshCommand 'ssh -i key'",
        "git sparse-checkout init --cone; git sparse-checkout set src",
        "git config remote.origin.promisor true; git config remote.origin.partialclonefilter blob:none; "
        "git config extensions.partialClone origin",
        // Git LFS as `git lfs install --local` sets it up, without the program.
        "git config filter.lfs.required true; git config filter.lfs.process 'git-lfs filter-process'; "
        "git config filter.lfs.clean 'git-lfs clean'; echo '*.txt filter=lfs' > .git/info/attributes"}) {
    set(settings);
    SCOPED_TRACE(settings);
    expectReadable();
  }
}

TEST_F(SafeGitTest, SubmodulesAndLinkedTreesCanBeRead) {
  create("library");
  set("git -c protocol.file.allow=always submodule -q add ../library library; git commit -qm 'Add library'");
  EXPECT_EQ(read("git status --short"), " M a.txt\n?? new.txt\n");
  folder.write("project/library/a.txt", "two\n");
  folder.write("project/library/new.txt", "new\n");
  expectReadable("project/library");
  set("git worktree add -q ../tree");
  EXPECT_EQ(read("git status --branch --short", "tree"), "## tree\n");
  EXPECT_EQ(read("git status --short", "."),
            "fatal: not a git repository (or any of the parent directories): .git\n");
}

// Every way in which a repository names a program for commands that read.
TEST_F(SafeGitTest, NoProgramOfTheRepositoryStarts) {
  const std::string evil = folder.path("evil");
  create("library");
  set("git -c protocol.file.allow=always submodule -q add ../library library; git commit -qm 'Add library'");
  for (const char* place : {"project", "project/library"}) {
    std::string settings = "rm -f a.txt; echo two > a.txt; ";
    for (const char* key :
         {"core.fsmonitor", "core.pager", "core.sshCommand", "pager.status", "pager.log", "pager.diff",
          "diff.external", "diff.x.command", "diff.x.textconv", "filter.x.clean", "filter.x.smudge",
          "filter.y.process", "gpg.program", "hook.x.command", "remote.origin.uploadpack", "man.x.cmd"})
      settings += "git config " + std::string(key) + " " + evil + "; ";
    settings +=
        "git config log.showSignature true; git config format.pretty '%G? %s'; git config man.viewer x; "
        "git config hook.x.event post-index-change; git config status.submoduleSummary true; "
        "git config diff.submodule diff; git config core.hooksPath " +
        folder.path("hooks") +
        "; info=$(git rev-parse --git-path info); mkdir -p $info; "
        "echo '*.txt filter=x diff=x' > $info/attributes";
    shell(settings, place);
  }
  (void)fs::makeDir(folder.folder(), "hooks", 0700);
  folder.write("hooks/post-index-change", "#!/bin/sh\n" + evil, 0700);
  // A signature, so that there is something to check; and a commit whose files must be fetched.
  set("c=$(git cat-file commit HEAD | sed '/^committer/a gpgsig -----BEGIN PGP SIGNATURE-----\\n \\n abc\\n "
      "-----END PGP SIGNATURE-----' | git hash-object -t commit -w --stdin); git update-ref HEAD $c; "
      "git config remote.origin.url ssh://host/a; git config remote.origin.promisor true; "
      "git config extensions.partialClone origin; rm -f .git/objects/$(git rev-parse HEAD:a.txt | sed "
      "'s,..,&/,')");

  set("git add new.txt; git status; git diff; git log");  // the trap works
  ASSERT_TRUE(fs::exists(folder.folder(), "hit"));
  (void)fs::deleteFile(folder.folder(), "hit");
  for (const char* command :
       {"git status", "git status --short", "git diff", "git diff --stat", "git log", "git log --stat",
        "git log --oneline", "git status -vv", "git status -sv", "git status --verb", "git status library",
        "git status --ignore-submodules=none", "git status --help"}) {
    (void)read(command);
    EXPECT_FALSE(fs::exists(folder.folder(), "hit")) << command;
  }
  EXPECT_EQ(read("git status --help"), "unsupported_argument");
}

TEST_F(SafeGitTest, WhatCannotBeSwitchedOffIsNotRun) {
  for (const char* settings : {"git config filter.a=b.clean cat", "mv .git/config c; ln -s ../c .git/config",
                               "rm .git/config; echo '[broken' > .git/config"}) {
    set(settings);
    EXPECT_EQ(read("git status"), "unsafe_git") << settings;
  }
  // A folder that git takes for a repository of its own.
  create("other");
  shell("git clone -q --bare . trap", "other");
  EXPECT_EQ(read("git status", "other/trap"), "unsafe_git");
}

}  // namespace
}  // namespace tarv::permissions
