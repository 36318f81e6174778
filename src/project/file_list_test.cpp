/*
 * Lists a small folder on disk and checks which paths a query finds and in what order.
 */
#include "src/project/file_list.h"

#include <gmock/gmock.h>

#include "engine/base/files/files.h"
#include "engine/base/files/test_folder.h"

namespace tarv::project {
namespace {

using testing::ElementsAre;

TEST(FileList, FindsFilesAndFoldersByName) {
  const TestFolder folder;
  // The file in "build" must be left out: its path is as long as "src/main.cpp" and would come
  // before it for "main".
  for (const char* name : {"src/deep/Bücher.txt", "src/main.cpp", "docs/domain.md", "build/main.o"}) {
    const std::string path = folder.path(name);
    ASSERT_TRUE(fs::makePathRecursive(path.substr(0, path.rfind('/'))));
    ASSERT_TRUE(fs::writeFile(fs::here, path, "x"));
  }
  const std::vector<std::string> files = list_files(folder.path());
  EXPECT_THAT(matching_files(files, "main"), ElementsAre("src/main.cpp", "docs/domain.md"));
  EXPECT_THAT(matching_files(files, "bü"), ElementsAre("src/deep/Bücher.txt"));
  EXPECT_THAT(matching_files(files, "deep"), ElementsAre("src/deep/", "src/deep/Bücher.txt"));
  // "src/" scores 4 + 10 and "docs/" 5 + 10.
  EXPECT_EQ(matching_files(files, "").front(), "src/");
}

}  // namespace
}  // namespace tarv::project
