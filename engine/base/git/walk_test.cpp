/*
 * Tests the walk on real folder trees, and the index and configuration readers it rests on. The
 * fixture writes files, fakes repositories from a few parts and turns a listing into plain paths
 * to compare. Index bytes come from a helper, so a test chooses what counts as tracked.
 */
#include "engine/base/git/walk.h"

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/git/git_config.h"
#include "engine/base/git/git_index.h"

namespace tarv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class WalkTest : public testing::Test {
 protected:
  void write(std::string_view path, std::string_view text = "x") const {
    ASSERT_TRUE(fs::makePathRecursive(*paths::parent(folder.path(path))));
    folder.write(path, text);
  }
  // `HEAD`, `objects` and `refs` mark a git folder; a dummy file in each of the last two makes the
  // folder exist.
  void makeRepository(std::string_view at = "") const {
    const std::string git = paths::join({at, ".git"});
    write(git + "/HEAD", "ref: refs/heads/main\n");
    write(git + "/objects/x");
    write(git + "/refs/x");
  }
  walk::Listing list(std::string_view below = "", walk::Options options = {}) const {
    return walk::run(below.empty() ? folder.path() : folder.path(below), options).value();
  }
  static std::vector<std::string> paths_(const walk::Listing& listing) {
    std::vector<std::string> paths;
    for (const walk::File& file : listing.files) paths.push_back(file.path());
    return paths;
  }

  TestFolder folder;
};

// An index of version 2 that tracks these files, in their order.
std::string gitIndex(const std::vector<std::string>& tracked, std::string_view submodule = "") {
  // Big-endian, as the index format wants: 2 becomes 00 00 00 02.
  const auto number = [](std::size_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  std::string index = "DIRC" + number(2) + number(tracked.size());
  for (const std::string& path : tracked) {
    std::string entry(24, '\0');
    // Mode 0160000 marks a submodule, 0100644 a plain file. Before the path stand 24 + 4 + 34 = 62
    // bytes.
    entry += number(path == submodule ? 0160000 : 0100644) + std::string(12 + 20 + 2, '\0') + path;
    // Pads with one to eight zero bytes to a multiple of 8, so the path always gets its
    // terminator: with "a/b" 65 bytes become 72.
    entry.resize(entry.size() / 8 * 8 + 8);
    index += entry;
  }
  return index + std::string(20, '\0');
}

TEST_F(WalkTest, SortsByWholePaths) {
  // The bytes decide: "." is 46, "/" 47 and "0" 48, so what lies in folder "a" comes between
  // "a.txt" and "a0".
  for (const char* path : {"b", "a/b", "a.txt", "a0", "a/b.c/d", "a/b.c.d"}) write(path);
  EXPECT_THAT(paths_(list()), ElementsAre("a.txt", "a/b", "a/b.c.d", "a/b.c/d", "a0", "b"));
  const auto cut = list("", {.maxFiles = 2});
  EXPECT_THAT(paths_(cut), ElementsAre("a.txt", "a/b"));
  EXPECT_TRUE(cut.truncated);
}

TEST_F(WalkTest, OutsideARepositorySetsAsideByName) {
  for (const char* path : {"a", "node_modules/x", "c/node_modules/y", ".hidden/z", ".env", "c/d.log"})
    write(path);
  // Ignore files count outside a repository too, so "c/d.log" is gone from the list. The folder
  // ".hidden" is left out without an entry in `skipped`, while the file ".env" stays.
  write("c/.gitignore", "*.log\n");
  constexpr std::string_view names[] = {"node_modules"};
  const auto listing = list("", {.skipNames = names});
  EXPECT_THAT(paths_(listing), ElementsAre(".env", "a", "c/.gitignore"));
  EXPECT_THAT(listing.skipped, ElementsAre("c/node_modules", "node_modules"));
  EXPECT_FALSE(listing.inRepository);
}

TEST_F(WalkTest, KeepsWhatTheRepositoryTracks) {
  makeRepository();
  write(".git/index", gitIndex({"build/kept", "module", "out/deep/kept"}, "module"));
  // The nearer file wins: "*.tmp" in the top `.gitignore` overrides "!top.tmp" here, and
  // "!kept.tmp" in "sub" overrides that in turn.
  write(".git/info/exclude", "secret\n!top.tmp\n");
  write(".gitignore", "build/\nout/\n*.tmp\n");
  write("sub/.gitignore", "!kept.tmp\n");
  for (const char* path : {"build/kept", "build/dropped", "out/deep/kept", "out/deep/x", "out/y", "secret",
                           "top.tmp", "sub/kept.tmp", "sub/a.tmp", "node_modules/n"})
    write(path);
  // Untracked, with a repository of its own on disk; for "module" the submodule entry in the index
  // is enough.
  makeRepository("nested");
  write("nested/file");
  write("module/.git", "gitdir: elsewhere");
  write("module/file");
  constexpr std::string_view names[] = {"node_modules"};
  // "node_modules/n" is listed, since names are set aside only outside a repository.
  EXPECT_THAT(paths_(list("", {.skipNames = names})),
              ElementsAre(".gitignore", "build/kept", "node_modules/n", "out/deep/kept", "sub/.gitignore",
                          "sub/kept.tmp"));
  EXPECT_THAT(paths_(list("sub")), ElementsAre(".gitignore", "kept.tmp"));
  // What git ignores is listed when it is asked for by name.
  EXPECT_THAT(paths_(list("out/deep")), ElementsAre("kept", "x"));
}

TEST_F(WalkTest, LinksAreListedAndNeverFollowed) {
  write("folder/file");
  ASSERT_TRUE(native::makeLink("folder", folder.folder(), "link"));
  const auto listing = list();
  EXPECT_THAT(paths_(listing), ElementsAre("folder/file", "link"));
  EXPECT_TRUE(listing.files[1].link);
}

TEST_F(WalkTest, StopsWhenCancelled) {
  CancelSource cancel;
  // Cancelled before the start, so the check ahead of the first folder ends the walk.
  cancel.cancel();
  EXPECT_EQ(walk::run(folder.path(), {.control = {.cancel = cancel.token()}}).error(), Error::Cancelled);
  EXPECT_EQ(walk::run("relative").error(), Error::RootUnavailable);
}

TEST_F(WalkTest, ManyFoldersOnManyThreads) {
  // Forty folders wait after the root is scanned, more than the 16 from which helpers are started.
  for (int i = 0; i < 40; ++i) {
    for (int k = 0; k < 5; ++k) write(fmt::format("{}/{}/f", i, k));
  }
  EXPECT_EQ(list().files.size(), 200u);
}

TEST(GitIndex, RefusesWhatItCannotRead) {
  const std::string good = gitIndex({"a/b", "a/c"});
  const auto index = git::Index::parse(good, false).value();
  EXPECT_TRUE(index.tracks("a/c"));
  // "a" is a folder to the index and "a/b" a file, so each question holds for one of them only.
  EXPECT_FALSE(index.tracks("a"));
  EXPECT_TRUE(index.tracksBelow("a"));
  EXPECT_FALSE(index.tracksBelow("a/b"));
  for (std::size_t size = 0; size < good.size(); ++size)
    EXPECT_FALSE(git::Index::parse(good.substr(0, size), false)) << size;
  std::string many = good;
  // Byte 8 is the highest of the entry count, so 2 entries become 0x7f000002, far more than the
  // data holds.
  many[8] = 0x7f;
  EXPECT_FALSE(git::Index::parse(many, false));
}

TEST(GitConfig, ReadsGitsSyntax) {
  // A key without "=" has no value, while "k=" has an empty one. Names turn lower case, except a
  // quoted subsection. The escaped tab survives, but plain space before a comment is cut.
  const auto entries = gitConfig::parse(
      "[core] bare = true\n\tignoreCase\n[Remote \"Or\\\"igin\"]\n\turl = \"a b\"  # note\n  path = c\\\n d "
      "\\t ;x\n"
      "[a.B]k=\r\n");
  ASSERT_TRUE(entries);
  EXPECT_THAT(
      *entries,
      ElementsAre(GitConfigEntry{"core", {}, "bare", "true"}, GitConfigEntry{"core", {}, "ignorecase", {}},
                  GitConfigEntry{"remote", "Or\"igin", "url", "a b"},
                  GitConfigEntry{"remote", "Or\"igin", "path", "c d \t"}, GitConfigEntry{"a", "b", "k", ""}));
  for (const char* bad : {"key = 1", "[a", "[a]\nk = \"x", "[a]\nk = \\q", "[a]\n=x", "[.a]"})
    EXPECT_FALSE(gitConfig::parse(bad)) << bad;
}

TEST_F(WalkTest, ConfigurationIncludesOtherFiles) {
  makeRepository();
  // Includes are read where they stand, so "x" is set to "first" by the included file and then to
  // "last" here, and the later one wins.
  write(".git/config",
        "[include]\n\tpath = more\n[includeIf \"gitdir:**/.git\"]\n\tpath = most\n[core]\n\tx = last\n");
  write(".git/more", "[core]\n\texcludesFile = /e\n\tignoreCase = yes\n");
  write(".git/most", "[core]\n\tx = first\n[include]\n\tpath = most\n");
  const auto repository = git::discoverRepository(folder.path()).value().value();
  const auto config = gitConfig::loadAll(repository);
  EXPECT_FALSE(config.complete);  // the file that includes itself
  EXPECT_EQ(config.find("core", "x")->value, "last");
  const auto settings = gitConfig::readWalkSettings(config, repository);
  EXPECT_EQ(settings.excludesFile, "/e");
  EXPECT_FALSE(settings.excludesFromUser);
  EXPECT_TRUE(settings.ignoreCase);
}

}  // namespace
}  // namespace tarv
