/*
 * Tests the durable writers on a real folder: by plain calls with expected errors and modes, by a
 * fault at each change to the disk in turn, and by killing a second process while it writes. The
 * old and the new content differ in letter and length, so an empty, cut-off or mixed file equals
 * neither. Many tests also count the entries of the folder, which shows whether a temporary file
 * was left behind.
 */
#include "engine/base/files/durable.h"

#include <gtest/gtest.h>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/process.h"

namespace tarv::durable {

using Fault = FaultyIo::Fault;

namespace {

const std::string older(100'000, 'o');
const std::string newer(200'000, 'n');

// Half of the new content is 100,000 bytes long like the old one, but of the other letter, so it
// does not pass.
bool isWhole(const std::string& content) {
  return content == older || content == newer;
}

// Maps success to None, so that one comparison covers both outcomes and prints the error that
// came.
Error errorOf(const Result<>& result) {
  return result ? Error::None : result.error();
}

}  // namespace

TEST(Durable, WritesPrivateFilesAndReplacesThem) {
  TestFolder test;
  test.write("state", "old", 0644);
  // Empty content is valid: nothing is written to the temporary file, and it still takes the old
  // one's place.
  ASSERT_TRUE(writeFileAtomic(test.folder(), "state", ""));
  EXPECT_EQ(test.read("state"), "");
  ASSERT_TRUE(writeFileAtomic(test.folder(), "state", newer));
  EXPECT_EQ(test.read("state"), newer);
  // The file began with 0644, so its mode does not come from the one it replaced.
  EXPECT_EQ(fs::statPath(test.folder(), "state")->mode, 0600u);
  EXPECT_EQ(fs::list(test.folder())->size(), 1u);
}

TEST(Durable, RefusesWhatIsNoPlainFileOfItsOwn) {
  TestFolder test;
  test.write("plain", "x");
  test.write("read-only", "x", 0400);
  ASSERT_TRUE(runtime::io().makeLink("plain", test.folder(), "link"));
  ASSERT_TRUE(fs::makeDir(test.folder(), "folder"));
  // "twin" and "read-only" become two names of one file, which then has two hard links.
  ASSERT_TRUE(process::run({{.arguments = {"ln", test.path("read-only"), test.path("twin")}}}));
  struct Case {
    std::string name;
    Error error;
  };
  const Case cases[] = {
      {"", Error::DurablePathUnsafe},
      {"..", Error::DurablePathUnsafe},
      {"a/b", Error::DurablePathUnsafe},
      {"link", Error::DurablePathUnsafe},
      {"folder", Error::DurablePathUnsafe},
      {"twin", Error::AccessDenied},  // for what it is, not for its links
  };
  for (auto& [name, error] : cases)
    EXPECT_EQ(errorOf(writeFileAtomic(test.folder(), name, "new")), error) << name;
  // With its twin gone the file has one link again, so the mode alone must be enough for the
  // refusal.
  ASSERT_TRUE(fs::deleteFile(test.folder(), "twin"));
  EXPECT_EQ(errorOf(writeFileAtomic(test.folder(), "read-only", "new")), Error::AccessDenied);
  EXPECT_EQ(test.read("plain"), "x");
  // "plain", "read-only", "link" and "folder": the refused writes added nothing.
  EXPECT_EQ(fs::list(test.folder())->size(), 4u);
}

TEST(Durable, OldOrNewContentStandsAfterAFaultAtAnyChange) {
  TestFolder test;
  for (Fault fault : {Fault::fails, Fault::stops, Fault::powerCut}) {
    for (bool inPlace : {false, true}) {
      // Lives outside the lambdas, so that the check can compare what the write reported with what
      // stands.
      Result<> written;
      int faults = 0;
      faultAtEveryChange(
          fault, [&] { test.write("state", older); },
          [&] {
            written = inPlace ? replaceFileInPlace(test.path("state"), newer)
                              : writeFileAtomic(test.folder(), "state", newer);
          },
          [&] {
            ++faults;
            EXPECT_TRUE(isWhole(test.read("state"))) << faults;
            // A reported success has to mean the new content, also after a power cut.
            if (written) {
              EXPECT_EQ(test.read("state"), newer);
            }
            // Under the other two faults the removal of the temporary file is refused as well, so
            // it stays. `fails` comes first in the list, so no such leftovers are there yet when
            // the entries are counted.
            if (fault == Fault::fails) {
              EXPECT_EQ(fs::list(test.folder())->size(), 1u) << "left over after " << faults;
            }
          });
      // With the content in one write there are six changes: open, setMode, write, sync, rename
      // and sync of the folder. That makes seven rounds, the last without a fault. A small number
      // would mean that the faults miss some of the steps.
      EXPECT_GT(faults, 5);
    }
  }
}

// Run as a process of its own by the next test, which kills it.
TEST(Durable, DISABLED_WritesForever) {
  auto folder = fs::openDir(fs::here, env::get("STATE_FOLDER").value());
  // Both directions take turns, so a kill can fall into a replacement of either content.
  for (;;) {
    ASSERT_TRUE(writeFileAtomic(*folder, "state", newer));
    ASSERT_TRUE(writeFileAtomic(*folder, "state", older));
  }
}

TEST(Durable, OldOrNewContentStandsAfterAKill) {
  TestFolder test;
  auto environment = env::all();
  environment["STATE_FOLDER"] = test.path();
  // Waits from 0 to 7 milliseconds let the kill fall on different steps of a write.
  for (int delay = 0; delay < 8; ++delay) {
    (void)fs::deleteFile(test.folder(), "state");
    // /proc/self/exe leads to this test program itself, which then runs nothing but the disabled
    // test.
    auto writer = process::startChild({.arguments = {"/proc/self/exe", "--gtest_also_run_disabled_tests",
                                                     "--gtest_filter=Durable.DISABLED_WritesForever"},
                                       .environment = environment,
                                       .output = process::Stream::ignore});
    while (!fs::exists(test.folder(), "state")) ASSERT_FALSE(writer->waitFor(1));
    // The first file stands by now; a kill before that would leave no content to judge.
    clock::sleepMs(delay);
    writer->terminate(true);
    // Shows that the writer was still at work when the kill came and had not ended on a failed
    // assertion.
    EXPECT_EQ(writer->wait().kind, process::ExitStatus::Kind::signalled);
    EXPECT_TRUE(isWhole(test.read("state")));
  }
}

// A disk that is almost full, or a signal, ends a write early.
TEST(Durable, GoesOnAfterAShortWrite) {
  // Takes at most 3 bytes a call, so the ten bytes below need four writes: 3, 3, 3 and 1.
  struct ShortIo : Io {
    Result<std::size_t> write(const native::Handle& file, std::string_view bytes) override {
      return Io::write(file, bytes.substr(0, 3));
    }
    Result<std::size_t> writeAt(const native::Handle& file, std::string_view bytes,
                                std::uint64_t offset) override {
      return Io::writeAt(file, bytes.substr(0, 3), offset);
    }
  } shortIo;
  const TestFolder folder;
  const runtime::UseIo use(shortIo);
  EXPECT_TRUE(durable::writeFileAtomic(folder.folder(), "a", "0123456789"));
  EXPECT_EQ(folder.read("a"), "0123456789");
  const fs::File file = *fs::openFile(folder.folder(), "a", true);
  // Writes at offsets 2, 5 and 8. The first two bytes stay, and the offset must move along with
  // what was written.
  EXPECT_TRUE(fs::writeAllAt(file, "abcdefgh", 2));
  EXPECT_EQ(folder.read("a"), "01abcdefgh");
}

TEST(Durable, ReportsWhyNothingChanged) {
  TestFolder test;
  Error cause = Error::None;
  auto refuse = [](const fs::File&) -> Result<> { return fail(Error::DiskQuota); };
  EXPECT_EQ(errorOf(writeFileAtomic(test.folder(), "state", "x", {.beforeRename = refuse, .cause = &cause})),
            Error::DurableReplacePreRenameFailed);
  EXPECT_EQ(cause, Error::DiskQuota);
  // Neither the file nor its temporary one is there: the refusal came before the rename.
  EXPECT_TRUE(fs::list(test.folder())->empty());
}

TEST(Durable, InPlaceKeepsModeAndLink) {
  TestFolder test;
  test.write("script", "old", 0);
  // Set on the open file, because the umask has no effect on this call.
  ASSERT_TRUE(runtime::io().setMode(*fs::openFile(test.folder(), "script"), 0755));
  ASSERT_TRUE(runtime::io().makeLink("script", test.folder(), "link"));
  // A rename onto the given path would put a plain file in the link's place, so both the link and
  // its target are checked.
  ASSERT_TRUE(replaceFileInPlace(test.path("link"), "new"));
  EXPECT_EQ(test.read("script"), "new");
  EXPECT_EQ(fs::statPath(test.folder(), "script")->mode, 0755u);
  EXPECT_TRUE(fs::statPath(test.folder(), "link")->isLink());

  ASSERT_TRUE(runtime::io().makeLink("later", test.folder(), "dangling"));
  ASSERT_TRUE(replaceFileInPlace(test.path("dangling"), "made"));
  EXPECT_TRUE(fs::statPath(test.folder(), "dangling")->isLink());
  EXPECT_EQ(test.read("later"), "made");

  ASSERT_TRUE(runtime::io().makeLink("/dev/null", test.folder(), "null"));
  // The link is followed to a device, which is neither a file nor a folder.
  EXPECT_EQ(errorOf(replaceFileInPlace(test.path("null"), "x")), Error::DurablePathUnsafe);
  EXPECT_EQ(errorOf(replaceFileInPlace(test.path(), "x")), Error::IsDir);
}

TEST(Durable, PrivateFoldersAreMadeOrMended) {
  TestFolder test;
  ASSERT_TRUE(openPrivateDir(test.folder(), "new"));
  EXPECT_EQ(fs::statPath(test.folder(), "new")->mode, 0700u);
  ASSERT_TRUE(fs::makeDir(test.folder(), "open", 0755));
  ASSERT_TRUE(openPrivateDir(test.folder(), "open"));
  EXPECT_EQ(fs::statPath(test.folder(), "open")->mode, 0700u);
  test.write("file", "");
  // The failure to open a file as a folder comes back as an unsafe path.
  EXPECT_EQ(openPrivateDir(test.folder(), "file").error(), Error::DurablePathUnsafe);
}

TEST(Durable, Fields) {
  for (std::string good : {std::string(1024, 'a'), std::string("a b"), std::string("é")}) {
    EXPECT_TRUE(validateField(good)) << good;
  }
  // In turn: one byte too many, empty, a blank at the end, a control byte, a UTF-8 sequence cut
  // short, and the control byte DEL.
  for (std::string bad : {std::string(1025, 'a'), std::string(), std::string("a "), std::string("a\tb"),
                          std::string("a\xc3"), std::string("a\x7f")}) {
    EXPECT_FALSE(validateField(bad)) << bad;
  }
}

}  // namespace tarv::durable
