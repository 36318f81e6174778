/*
 * Builds workspace folders from real directories in a test folder and checks which become active,
 * and in which order, with and without the saved ones.
 */
#include "engine/config/values/workspace_dirs.h"

#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"

namespace tarv {
namespace {

// The model may write in the active ones.
TEST(WorkspaceDirs, ARunMayDoWithoutTheSavedOnes) {
  const TestFolder folder;
  for (const char* name : {"work", "saved", "named", "both"}) ASSERT_TRUE(fs::makeDir(folder.folder(), name));
  // "gone" is never created, so it is listed as unavailable and must not appear among the active
  // names.
  const std::vector<std::string> saved{folder.path("saved"), folder.path("both"), folder.path("gone")};
  // "../named" is resolved from "work"; "both" repeats a saved folder and therefore keeps its
  // place before "named".
  const std::vector<std::string> named{"../named", folder.path("both")};
  const auto active = [&](bool savedSuppressed) {
    std::vector<std::string> names;
    const auto folders = workspaceDirs::build(folder.path("work"), saved, named, savedSuppressed);
    for (const auto& entry : folders->entries) {
      if (entry.active) names.emplace_back(paths::name(entry.path));
    }
    return names;
  };
  EXPECT_THAT(active(false), testing::ElementsAre("saved", "both", "named"));
  EXPECT_THAT(active(true), testing::ElementsAre("both", "named"));
  // The workspace itself is open already.
  EXPECT_TRUE(
      workspaceDirs::build(folder.path("work"), {}, std::vector<std::string>{"."}, false)->entries.empty());
}

}  // namespace
}  // namespace tarv
