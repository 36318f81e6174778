#include "engine/base/files/paths.h"

#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::fs {

TEST(Paths, Text) {
  EXPECT_EQ(paths::resolve({"/a/b", "../c//./d/"}), "/a/c/d");
  EXPECT_EQ(paths::resolve({"/a", "/b", "..", ".."}), "/");
  EXPECT_EQ(paths::resolve({"a", "../../b"}), "../b");
  EXPECT_EQ(paths::resolve({"a/.."}), ".");
  EXPECT_EQ(paths::join({"", "/a/", "/b", "", "c"}), "/a/b/c");
  EXPECT_EQ(paths::parent("/a/b/"), "/a");
  EXPECT_EQ(paths::parent("/a"), "/");
  EXPECT_EQ(paths::parent("/"), std::nullopt);
  EXPECT_EQ(paths::parent("a"), std::nullopt);
  EXPECT_EQ(paths::name("/a/b//"), "b");
  EXPECT_EQ(paths::name("/"), "");
  EXPECT_EQ(paths::relative("/a/b", "/a/c/d"), "../c/d");
  EXPECT_EQ(paths::relative("/a/b", "/a/b/c"), "c");
  EXPECT_EQ(paths::relative("/a/b", "/a/b/"), "");
}

TEST(Paths, Contains) {
  EXPECT_TRUE(paths::containsPath("/srv/app", "/srv/app"));
  EXPECT_TRUE(paths::containsPath("/srv/app", "/srv/app/x"));
  EXPECT_TRUE(paths::containsPath("/", "/srv"));
  EXPECT_FALSE(paths::containsPath("/srv/app", "/srv/apple"));
  EXPECT_FALSE(paths::containsPath("/srv/app", "/srv/App/x"));
  EXPECT_FALSE(paths::containsPath("", "/srv"));
  EXPECT_TRUE(paths::containsPath("", ""));
}

namespace {

// A workspace `root` with a file and a folder, beside a folder `outside`, and links of every kind.
class ToolPaths : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(fs::makePathRecursive(test.path("root/src")));
    ASSERT_TRUE(fs::makePathRecursive(test.path("outside")));
    test.write("root/file", "");
    test.write("outside/file", "");
    link("../outside", "root/out");
    link("src", "root/in");
    link("../outside/new", "root/dangling-out");
    link("out/../new", "root/dangling-round");  // as text it would stay inside
    link("src/new", "root/dangling-in");
    for (int i = 0; i < 17; ++i) link("chain" + std::to_string(i), "root/chain" + std::to_string(i + 1));
  }
  void link(std::string_view target, std::string_view name) {
    ASSERT_TRUE(runtime::io().makeLink(target, test.folder(), name));
  }
  // The path below the test's folder, or the error's name.
  std::string resolved(std::string_view path, bool mayBeMissing = false, PathMode mode = PathMode::confined) {
    auto found = resolveToolPath(test.path("root"), path, test.path("outside"), mayBeMissing, mode);
    return found ? paths::relative(test.path(), *found) : std::string(errorName(found.error()));
  }

  TestFolder test;
};

}  // namespace

TEST_F(ToolPaths, ConfinedPathsStayInside) {
  EXPECT_EQ(resolved("./src/../file"), "root/file");
  EXPECT_EQ(resolved(test.path("root/src")), "root/src");
  EXPECT_EQ(resolved("in"), "root/src");
  EXPECT_EQ(resolved("."), "root");
  EXPECT_EQ(resolved("none"), "FileNotFound");
  EXPECT_EQ(resolved(""), "InvalidPath");
  for (auto path : {"../outside/file", "out/file", "/etc/passwd"})
    EXPECT_EQ(resolved(path), "PathOutsideWorkspace");
  EXPECT_EQ(resolveToolPath("", "x", std::nullopt, true, PathMode::confined).error(),
            Error::WorkspaceUnavailable);
}

TEST_F(ToolPaths, MissingPathsStayInsideToo) {
  EXPECT_EQ(resolved("new/dir/file", true), "root/new/dir/file");
  EXPECT_EQ(resolved("in/new", true), "root/src/new");
  EXPECT_EQ(resolved("dangling-in", true), "root/dangling-in");
  EXPECT_EQ(resolved("chain16", true), "root/chain16");
  for (auto path : {"out/new", "dangling-out", "dangling-round", "dangling-out/x", "../new", "chain17"}) {
    EXPECT_EQ(resolved(path, true), "PathOutsideWorkspace") << path;
  }
  EXPECT_EQ(resolved("file/new", true), "NotDir");
}

TEST_F(ToolPaths, OpenPathsLeadAnywhereWhenTheySaySo) {
  EXPECT_EQ(resolved("../outside/file", false, PathMode::open), "outside/file");
  EXPECT_EQ(resolved(test.path("outside"), false, PathMode::open), "outside");
  EXPECT_EQ(resolved("~/file", false, PathMode::open), "outside/file");
  EXPECT_EQ(resolved("~", false, PathMode::open), "outside");
  EXPECT_EQ(resolved("~root", false, PathMode::open), "InvalidPath");
  EXPECT_EQ(resolved("out/file", false, PathMode::open), "PathOutsideWorkspace");
  EXPECT_EQ(resolved("../new", true, PathMode::open), "PathOutsideWorkspace");
  EXPECT_EQ(resolved("../outside/new/x", true, PathMode::openOrMissing), "outside/new/x");
  EXPECT_EQ(resolved(test.path("root/dangling-out/x"), true, PathMode::openOrMissing), "outside/new/x");
  EXPECT_EQ(resolveToolPath(test.path(), "~", std::nullopt, false, PathMode::open).error(),
            Error::HomeNotSet);
}

TEST_F(ToolPaths, WalksOnlyRealFolders) {
  EXPECT_TRUE(checkPathComponents("/"));
  EXPECT_EQ(realPathAt(*checkPathComponents(test.path("root//src/")), ""), test.path("root/src"));
  EXPECT_EQ(checkPathComponents("src").error(), Error::InvalidPath);
  EXPECT_EQ(checkPathComponents(test.path("root/./src")).error(), Error::InvalidPath);
  auto refusal = [&](std::string path) { return linkRefusalText(path, checkPathComponents(path).error()); };
  EXPECT_EQ(refusal(test.path("root/in")), "it is a link, which tarv does not follow");
  EXPECT_EQ(refusal(test.path("root/out/x")),
            test.path("root/out") + " is a link, which tarv does not follow");
  EXPECT_EQ(refusal(test.path("none")), "FileNotFound");
}

}  // namespace tarv::fs
