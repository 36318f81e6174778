/*
 * Checks path handling in three steps: the text functions on made-up paths, then tool paths
 * resolved in a real folder tree, then the walk that refuses links. The fixture builds its tree
 * anew for each test, and `resolved` turns an answer into a path below the test's folder or an
 * error's name, so the tables hold plain text. The links have relative targets, which the system
 * reads from the folder that holds the link.
 */
#include "engine/base/files/paths.h"

#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::fs {

TEST(Paths, Text) {
  EXPECT_EQ(paths::resolve({"/a/b", "../c//./d/"}), "/a/c/d");
  // A later absolute part starts over, so "/b" drops "/a"; the first ".." then leads to "/" and
  // the second has nowhere further to go.
  EXPECT_EQ(paths::resolve({"/a", "/b", "..", ".."}), "/");
  // The first ".." cancels "a"; the second must stay, since without a base nothing tells what lies
  // above.
  EXPECT_EQ(paths::resolve({"a", "../../b"}), "../b");
  EXPECT_EQ(paths::resolve({"a/.."}), ".");
  // Unlike resolve, join lets "/b" add to what came before instead of starting over.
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
  // A shared beginning is not enough: the match must end at a slash, or "apple" would count as
  // lying in "app".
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
    // chain1 points to chain0, which is never made, and so on up to chain17: 17 links in a row,
    // enough to be refused as SymLinkLoop although nothing goes in a circle.
    for (int i = 0; i < 17; ++i) link("chain" + std::to_string(i), "root/chain" + std::to_string(i + 1));
  }
  void link(std::string_view target, std::string_view name) {
    ASSERT_TRUE(runtime::io().makeLink(target, test.folder(), name));
  }
  // The path below the test's folder, or the error's name.
  std::string resolved(std::string_view path, bool mayBeMissing = false) {
    auto found = resolveToolPath(test.path("root"), path, test.path("outside"), mayBeMissing);
    return found ? paths::relative(test.path(), *found) : std::string(errorName(found.error()));
  }

  TestFolder test;
};

}  // namespace

TEST_F(ToolPaths, LeadWhereTheSystemWouldFindThem) {
  const std::pair<std::string, std::string_view> cases[] = {
      {"./src/../file", "root/file"},
      {test.path("root/src"), "root/src"},
      {"in/new", "FileNotFound"},
      {"", "InvalidPath"},
      {"../outside/file", "outside/file"},
      {test.path("outside"), "outside"},
      {"~/file", "outside/file"},
      {"~", "outside"},
      {"~root", "InvalidPath"},
      {"out/file", "outside/file"},
  };
  for (const auto& [path, real] : cases) EXPECT_EQ(resolved(path), real) << path;
  // The root is checked even though missing names are allowed here.
  EXPECT_EQ(resolveToolPath("", "x", std::nullopt, true).error(), Error::WorkspaceUnavailable);
  EXPECT_EQ(resolveToolPath(test.path(), "~", std::nullopt, false).error(), Error::HomeNotSet);
}

TEST_F(ToolPaths, MissingNamesFollowTheNearestFolder) {
  // "dangling-out" is followed although its target is missing, so the answer names the place where
  // a new file would really land. "file/new" fails because a file can't hold names, which is not
  // the same as a missing folder.
  const std::pair<std::string, std::string_view> cases[] = {
      {"new/dir/file", "root/new/dir/file"},
      {"in/new", "root/src/new"},
      {"../outside/new/x", "outside/new/x"},
      {"dangling-out/x", "outside/new/x"},
      {"chain17", "SymLinkLoop"},
      {"file/new", "NotDir"},
  };
  for (const auto& [path, real] : cases) EXPECT_EQ(resolved(path, true), real) << path;
}

TEST_F(ToolPaths, WalksOnlyRealFolders) {
  EXPECT_TRUE(checkPathComponents("/"));
  // Doubled and trailing slashes are accepted, while a "." part is refused below.
  EXPECT_EQ(realPathAt(*checkPathComponents(test.path("root//src/")), ""), test.path("root/src"));
  EXPECT_EQ(checkPathComponents("src").error(), Error::InvalidPath);
  EXPECT_EQ(checkPathComponents(test.path("root/./src")).error(), Error::InvalidPath);
  auto refusal = [&](std::string path) { return linkRefusalText(path, checkPathComponents(path).error()); };
  EXPECT_EQ(refusal(test.path("root/in")), "it is a link, which tarv does not follow");
  // Here the link is not the last part, so the text has to name it.
  EXPECT_EQ(refusal(test.path("root/out/x")),
            test.path("root/out") + " is a link, which tarv does not follow");
  EXPECT_EQ(refusal(test.path("none")), "FileNotFound");
}

}  // namespace tarv::fs
