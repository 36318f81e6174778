/*
 * Tests replace_disk_file on a folder of its own: first with a file that differs from what the
 * caller claims to have found, then with file operations that fail, stop or lose power, looking
 * each time at both the file and the temporary one beside it.
 */
#include "src/checkpoints/project_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/test_folder.h"

namespace tarv::checkpoints {
namespace {

using testing::AnyOf;

const DiskFile old_text{.kind = DiskFile::file, .content = "old"};
const DiskFile new_text{.kind = DiskFile::file, .content = "new"};
// Its kind is `absent`: as `found` it means a free path, as `wanted` a removal.
const DiskFile nothing;

TEST(ReplaceDiskFile, LeavesWhatWasWrittenInTheLastMoment) {
  const TestFolder folder;
  folder.write("file", "the user's", 0640);
  for (const DiskFile& found : {old_text, nothing}) {
    for (const DiskFile& wanted : {new_text, nothing}) {
      // Nothing in place of nothing is `done` before the disk is looked at.
      if (found == wanted) continue;
      EXPECT_EQ(replace_disk_file(folder.folder(), "file", found, wanted, "1"), Replaced::changed_meanwhile);
      EXPECT_EQ(folder.read("file"), "the user's");
      // The one entry is the file itself, so no temporary file was left.
      EXPECT_EQ(fs::list(folder.folder())->size(), 1);
    }
  }
  const DiskFile now = read_disk_file(folder.folder(), "file");
  EXPECT_EQ(replace_disk_file(folder.folder(), "file", now, new_text, "1"), Replaced::done);
  EXPECT_EQ(fs::statPath(folder.folder(), "file")->mode, 0640) << "its rights stay";
}

TEST(ReplaceDiskFile, LeavesAWholeFileWhateverGoesWrong) {
  for (const auto fault : {FaultyIo::Fault::fails, FaultyIo::Fault::stops, FaultyIo::Fault::powerCut}) {
    const TestFolder folder;
    for (const DiskFile& wanted : {new_text, nothing}) {
      // Begins as `done`, so if a fault ends the call before it returns, the second expectation
      // below holds by itself.
      Replaced done{};
      const auto replace = [&] { done = replace_disk_file(folder.folder(), "file", old_text, wanted, "1"); };
      const auto check = [&] {
        const DiskFile now = read_disk_file(folder.folder(), "file");
        const DiskFile aside = read_disk_file(folder.folder(), ".tarv-undo-1");
        EXPECT_TRUE(now.same_content(old_text) || now.same_content(wanted)) << now.content;
        // What could not be put back stands beside.
        EXPECT_TRUE(done == Replaced::done || now.same_content(old_text) || aside.same_content(old_text));
        (void)fs::deleteFile(folder.folder(), ".tarv-undo-1");
      };
      faultAtEveryChange(
          fault, [&] { folder.write("file", "old"); }, replace, check);
    }
  }
}

}  // namespace
}  // namespace tarv::checkpoints
