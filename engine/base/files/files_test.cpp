/*
 * Runs the file functions, lock files and the home folder against a real file system, mostly
 * inside a TestFolder that a test makes for itself. Links and modes are set through runtime::io(),
 * the door that the tested code uses too. Failing calls are compared by error name through
 * errorOf. The home override is the one state that outlives a test here, so the test that sets it
 * must clear it again.
 */
#include "engine/base/files/files.h"

#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/files/test_folder.h"

namespace tarv::fs {

namespace {

// Gives Error::None for a success, so that an EXPECT_EQ on a call that should have failed reports
// a mismatch instead of reading an error that isn't there.
template <class T>
Error errorOf(const Result<T>& result) {
  return result ? Error::None : result.error();
}

// ASSERT_TRUE returns from the function it stands in, which must be void. A failure here is
// recorded, but the calling test runs on.
void makeLink(const TestFolder& test, std::string_view target, std::string_view name) {
  ASSERT_TRUE(runtime::io().makeLink(target, test.folder(), name));
}

}  // namespace

TEST(Files, ReadsWholeFilesWithinLimits) {
  TestFolder test;
  std::string text(100'000, 'x');
  test.write("file", text);
  // The limit is inclusive: 100,000 bytes pass with a limit of 100,000 and fail with 99,999.
  EXPECT_EQ(readFile(test.folder(), "file", {.limit = text.size()}), text);
  EXPECT_EQ(errorOf(readFile(test.folder(), "file", {.limit = text.size() - 1})), Error::StreamTooLong);
  // The star takes the optional out of the Result; it is the optional that must be empty.
  EXPECT_EQ(*ifExists(readFile(test.folder(), "none")), std::nullopt);
  EXPECT_FALSE(readFile(here, "/proc/self/status")->empty());  // its size reads as 0
}

TEST(Files, ReadsNothingButFiles) {
  TestFolder test;
  test.write("shared", "x", 0600);
  ASSERT_TRUE(runtime::io().setMode(*openFile(test.folder(), "shared"), 0644));
  makeLink(test, "shared", "link");
  // A link to its own name can never be resolved, so following it has to end in SymLinkLoop.
  makeLink(test, "loop", "loop");
  EXPECT_EQ(errorOf(readFile(here, test.path())), Error::IsDir);
  // This device never runs out of bytes, so only a look at its kind can give this answer.
  EXPECT_EQ(errorOf(readFile(here, "/dev/zero")), Error::DurablePathUnsafe);
  EXPECT_EQ(errorOf(readFile(test.folder(), "loop")), Error::SymLinkLoop);
  EXPECT_EQ(readFile(test.folder(), "link"), "x");
  EXPECT_EQ(errorOf(readFile(test.folder(), "link", {.followLinks = false})), Error::DurablePathUnsafe);
  // Mode 0644 lets others read, and that alone is enough for ownerOnly to refuse.
  EXPECT_EQ(errorOf(readFile(test.folder(), "shared", {.ownerOnly = true})),
            Error::PrivateStatePermissionsUnsupported);
  EXPECT_EQ(errorOf(openRegularFile(test.folder(), "link")), Error::DurablePathUnsafe);
  EXPECT_EQ(errorOf(openRegularFile(here, "/dev/null")), Error::DurablePathUnsafe);
}

TEST(Files, NewFilesAndFolders) {
  TestFolder test;
  std::string deep = test.path("deep");
  // Each round adds 12 bytes, a slash and 11 letters, so 500 rounds make 6,000, above the 4,096
  // that Linux takes in one path.
  for (int i = 0; i < 500; ++i) deep += "/eleven-byte";  // longer than one system call takes
  ASSERT_TRUE(makePathRecursive(deep));
  EXPECT_TRUE(exists(here, deep));
  ASSERT_TRUE(makePathRecursive(test.path("a/b/c")));
  ASSERT_TRUE(makePathRecursive(test.path("a/b/c")));
  ASSERT_TRUE(writeNewFile(test.path("a/b/c/file"), "x"));
  EXPECT_EQ(errorOf(writeNewFile(test.path("a/b/c/file"), "y")), Error::PathAlreadyExists);
  // Still "x", so the refused second write did not touch the content.
  EXPECT_EQ(test.read("a/b/c/file"), "x");
  // A file stands where the path needs a folder, which is an error and not a folder that exists
  // already.
  EXPECT_EQ(errorOf(makePathRecursive(test.path("a/b/c/file/d"))), Error::NotDir);
}

TEST(Files, DeletesTreesWithoutFollowingLinks) {
  TestFolder test;
  ASSERT_TRUE(makePathRecursive(test.path("tree/deep")));
  test.write("kept", "x");
  // Read from "tree", this link leads to the test folder itself; following it would delete "kept"
  // as well.
  makeLink(test, "..", "tree/up");
  // Read from "tree/deep", this leads to "tree/kept", which doesn't exist, so a dangling link must
  // be removable too.
  makeLink(test, "../kept", "tree/deep/link");
  ASSERT_TRUE(deleteTree(test.folder(), "tree"));
  ASSERT_TRUE(deleteTree(test.folder(), "tree"));
  EXPECT_EQ(fs::list(test.folder())->size(), 1u);
  EXPECT_EQ(test.read("kept"), "x");
}

TEST(Files, PathsMayBeLongerThanOneCallTakes) {
  TestFolder test;
  // One name of 250 bytes stays below the usual limit of 255, while 20 of them with their slashes
  // make 5,020 bytes, too long for a single call.
  std::string name(250, 'd');
  std::string path = test.path();
  // The += lengthens the path before makeDir sees it, so each round makes one folder inside the
  // last.
  for (int i = 0; i < 20; ++i) ASSERT_TRUE(makeDir(here, path += '/' + name));
  ASSERT_TRUE(writeFile(here, path + "/file", "deep"));
  EXPECT_EQ(readFile(here, path + "/file"), "deep");
  ASSERT_TRUE(renameEntry(here, path + "/file", here, path + "/other"));
  EXPECT_EQ(errorOf(readFile(here, path + "/file")), Error::FileNotFound);
  // A path can be walked in pieces, but a single name of 300 bytes can't be divided.
  EXPECT_EQ(errorOf(readFile(test.folder(), std::string(300, 'x'))), Error::NameTooLong);
  // The length 3 is needed to keep the part behind the zero byte; without it the view would end at
  // "a".
  EXPECT_EQ(errorOf(readFile(test.folder(), std::string_view("a\0b", 3))), Error::BadPathName);
}

// The two mappings don't undo each other: Refused comes back as AccessDenied whatever it was
// before, and NotFound comes back as Io.
TEST(Files, StoreErrors) {
  EXPECT_EQ(toStoreError(Error::DirNotEmpty), Error::AlreadyExists);
  EXPECT_EQ(toStoreError(Error::SymLinkLoop), Error::Refused);
  EXPECT_EQ(toStoreError(Error::Unexpected), Error::Io);
  EXPECT_EQ(toStdFileError(Error::Refused), Error::AccessDenied);
  EXPECT_EQ(toStdFileError(Error::NotFound), Error::Io);
}

TEST(LockFile, ExcludesOtherHandles) {
  TestFolder test;
  auto lock = acquireLockFile(test.folder(), "lock", 0);
  ASSERT_TRUE(lock);
  EXPECT_EQ(statPath(test.folder(), "lock")->mode, 0600u);
  int waits = 0;
  // With 30 ms the loop sleeps up to 10 ms at a time and tries again several times, yet onBusy may
  // run only once.
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "lock", 30, {.onBusy = [&] { ++waits; }})),
            Error::LockBusy);
  EXPECT_EQ(waits, 1);
  CancelSource cancel;
  cancel.cancel();
  // The token is cancelled beforehand, so the call ends after its first failed try and not after a
  // minute.
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "lock", 60'000, {.cancel = cancel.token()})),
            Error::Cancelled);
  lock->release();
  // The variable keeps this shared lock until the end of the test. The second shared lock is gone
  // after its own line, so it is the first that makes the exclusive try fail.
  auto reader = acquireLockFile(test.folder(), "lock", 0, {.kind = native::LockKind::shared});
  EXPECT_TRUE(acquireLockFile(test.folder(), "lock", 0, {.kind = native::LockKind::shared}));
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "lock", 0)), Error::LockBusy);
}

TEST(LockFile, RefusesWhatOthersMayTouch) {
  TestFolder test;
  test.write("open", "");
  ASSERT_TRUE(runtime::io().setMode(*openFile(test.folder(), "open"), 0666));
  makeLink(test, "open", "link");
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "open", 0)), Error::PrivateStatePermissionsUnsupported);
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "link", 0)), Error::DurablePathUnsafe);
  EXPECT_EQ(errorOf(acquireLockFile(test.folder(), "..", 0)), Error::DurablePathUnsafe);
}

TEST(HomeDir, IsMadeMendedOrRefused) {
  using Access = HomeDir::Access;
  TestFolder test;
  auto missing = HomeDir::open(test.path(), Access::read);
  ASSERT_TRUE(missing);
  // Two questions: the Result is good because a missing folder is no error for `read`, while the
  // HomeDir itself is false because no folder is open.
  EXPECT_FALSE(*missing);
  EXPECT_EQ(missing->path, test.path(".tarv"));

  EXPECT_TRUE(*HomeDir::open(test.path(), Access::own));
  EXPECT_EQ(statPath(test.folder(), ".tarv")->mode, 0700u);

  auto setMode = [&](std::uint32_t mode) {
    ASSERT_TRUE(runtime::io().setMode(*openDir(test.folder(), ".tarv"), mode));
  };
  setMode(0777);
  EXPECT_EQ(errorOf(HomeDir::open(test.path(), Access::read)), Error::PrivateStatePermissionsUnsupported);
  EXPECT_TRUE(HomeDir::open(test.path(), Access::repair)->repaired);
  EXPECT_EQ(statPath(test.folder(), ".tarv")->mode, 0700u);
  // Mode 0755 is still tightened, but `repaired` only reports that others could write before.
  setMode(0755);
  EXPECT_FALSE(HomeDir::open(test.path(), Access::repair)->repaired);  // others could not write

  // The folder behind the link is a real one, so the refusal is for the link alone.
  ASSERT_TRUE(renameEntry(test.folder(), ".tarv", test.folder(), "elsewhere"));
  makeLink(test, "elsewhere", ".tarv");
  for (auto access : {Access::read, Access::own}) {
    EXPECT_EQ(errorOf(HomeDir::open(test.path(), access)), Error::DurablePathUnsafe);
  }
}

TEST(HomeDir, OverrideNamesTheFolder) {
  EXPECT_EQ(resolveHomeFolder("/home/a", {"settings.json"}), "/home/a/.tarv/settings.json");
  EXPECT_EQ(fs::abbreviateHome("see ~/.tarv/x"), "see ~/.tarv/x");
  home::setOverride("/srv/agent");
  EXPECT_EQ(resolveHomeFolder("/home/a", {"mods", "x"}), "/srv/agent/mods/x");
  // With an override the user's home isn't looked at, so it may be empty.
  EXPECT_EQ(resolveHomeFolder(""), "/srv/agent");
  EXPECT_EQ(fs::abbreviateHome("see ~/.tarv/x and ~/.tarv"), "see $TARV_HOME/x and $TARV_HOME");
  // The override belongs to the whole process; an empty one counts as none.
  home::setOverride("");
}

}  // namespace tarv::fs
