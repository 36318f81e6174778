/*
 * Builds small source trees in a temporary folder, copies them and checks what arrives and which
 * error ends a copy. The first test looks at modes, a filter and links; the second runs one source
 * against several limits. Before a second copy the target folder is deleted and made again,
 * because a copy that ended with an error may have left entries in it.
 */
#include "engine/base/files/copy_folder.h"

#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::fs {

TEST(CopyFolder, CopiesFilesWithTheirModesAndNothingElse) {
  TestFolder test;
  ASSERT_TRUE(makePathRecursive(test.path("from/bin/deep")));
  ASSERT_TRUE(makeDir(test.folder(), "to"));
  test.write("from/notes", std::string(100'000, 'x'), 0640);
  test.write("from/bin/run", "echo", 0755);
  test.write("from/bin/.git", "not wanted");
  const Folder from = *openDir(test.folder(), "from"), to = *openDir(test.folder(), "to");
  const CopyOptions options{.takes = [](const std::string& path) { return path != "bin/.git"; },
                            .skips = isNoFile};
  ASSERT_TRUE(runtime::io().makeLink(test.path("from/notes"), from, "link"));

  EXPECT_EQ(copyFolder(from, to), fail(Error::SymLinkLoop));
  ASSERT_TRUE(deleteTree(test.folder(), "to") && makeDir(test.folder(), "to"));
  // `to` still refers to the deleted folder, so the new one has to be opened by its name.
  const Folder again = *openDir(test.folder(), "to");
  EXPECT_TRUE(copyFolder(from, again, options));
  EXPECT_EQ(test.read("to/notes"), std::string(100'000, 'x'));
  EXPECT_EQ(statPath(again, "bin/run")->mode, 0755u);
  EXPECT_TRUE(exists(again, "bin/deep"));
  // statPath looks at the entry itself, so a copied link would be noticed even if it led nowhere.
  EXPECT_FALSE(exists(again, "bin/.git") || statPath(again, "link"));
}

TEST(CopyFolder, StopsAtItsLimitsAndKeepsSecretsPrivate) {
  TestFolder test;
  ASSERT_TRUE(makePathRecursive(test.path("from/more")));
  test.write("from/a", "12345", 0755);
  test.write("from/more/b", "67890", 0644);
  const auto copy = [&](CopyOptions options) {
    EXPECT_TRUE(deleteTree(test.folder(), "to") && makeDir(test.folder(), "to"));
    const auto done = copyFolder(*openDir(test.folder(), "from"), *openDir(test.folder(), "to"), options);
    return done ? Error::None : done.error();
  };
  EXPECT_EQ(copy({.mostFiles = 1}), Error::TooMany);
  // The two files hold 5 bytes each: 9 is one too few for both, while exactly 10 is accepted
  // below.
  EXPECT_EQ(copy({.mostBytes = 9}), Error::StreamTooLong);
  EXPECT_FALSE(exists(test.folder(), "to/more/b"));
  EXPECT_EQ(copy({.mostFiles = 2, .mostBytes = 10, .isPrivate = true}), Error::None);
  // 0755 becomes 0700 and 0644 becomes 0600: the owner's bits stay, those of group and others go.
  EXPECT_EQ(statPath(test.folder(), "to/a")->mode, 0700u);
  EXPECT_EQ(statPath(test.folder(), "to/more/b")->mode, 0600u);
  EXPECT_EQ(statPath(test.folder(), "to/more")->mode, 0700u);
}

}  // namespace tarv::fs
