/*
 * Checks path functions on plain text: how resolving, joining and comparing treat empty parts,
 * repeated slashes and "..".
 */
#include "engine/base/paths.h"

#include <gtest/gtest.h>

namespace tarv::paths {

TEST(Paths, Text) {
  EXPECT_EQ(resolve({"/a/b", "../c//./d/"}), "/a/c/d");
  // An absolute part starts afresh, so "/a" is dropped; ".." at the root stays there. join below
  // keeps "/a" in front of "/b" instead.
  EXPECT_EQ(resolve({"/a", "/b", "..", ".."}), "/");
  EXPECT_EQ(resolve({"a", "../../b"}), "../b");
  EXPECT_EQ(resolve({"a/.."}), ".");
  EXPECT_EQ(join({"", "/a/", "/b", "", "c"}), "/a/b/c");
  EXPECT_EQ(parent("/a/b/"), "/a");
  EXPECT_EQ(parent("/a"), "/");
  EXPECT_EQ(parent("/"), std::nullopt);
  EXPECT_EQ(parent("a"), std::nullopt);
  EXPECT_EQ(name("/a/b//"), "b");
  EXPECT_EQ(name("/"), "");
  EXPECT_EQ(relative("/a/b", "/a/c/d"), "../c/d");
  EXPECT_EQ(relative("/a/b", "/a/b/c"), "c");
  EXPECT_EQ(relative("/a/b", "/a/b/"), "");
}

TEST(Paths, Contains) {
  EXPECT_TRUE(containsPath("/srv/app", "/srv/app"));
  EXPECT_TRUE(containsPath("/srv/app", "/srv/app/x"));
  EXPECT_TRUE(containsPath("/", "/srv"));
  // A shared text prefix is not enough: the match must end at a slash.
  EXPECT_FALSE(containsPath("/srv/app", "/srv/apple"));
  EXPECT_FALSE(containsPath("/srv/app", "/srv/App/x"));
  EXPECT_FALSE(containsPath("", "/srv"));
  EXPECT_TRUE(containsPath("", ""));
}

}  // namespace tarv::paths
