/*
 * Checks in a test folder what ends up installed, which sources are refused and what is left on
 * disk. The source is a mod named `docs`, and the text in its `bin/run` shows which copy is
 * installed. Adding and updating go through stage() first, so a source can be changed between the
 * two steps. Leftovers are found by listing `.store`, `.fetch` and the pins, and a race is staged
 * by putting another Io behind runtime::io().
 */
#include "engine/mods/change.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/test_folder.h"
#include "engine/mods/contents.h"
#include "engine/mods/installed.h"
#include "engine/mods/layout.h"

namespace tarv::mods {
namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

class ModChanges : public testing::Test {
 protected:
  ModChanges() { write("one"); }

  void write(const std::string& content) {
    EXPECT_TRUE(fs::makePathRecursive(test.path("source/bin")));
    test.write("source/mod.json", R"({"name": "docs", "version": "1"})");
    test.write("source/bin/run", content, 0755);
  }
  fs::Folder source() const { return fs::openDir(fs::here, test.path("source")).value(); }
  // Staging and adding can both refuse; either refusal comes back the same way.
  ModRefusal add() {
    auto staged = stage(modsPath, source());
    const auto done =
        staged ? addMod(modsPath, "docs", std::move(*staged), "{}") : std::unexpected(staged.error());
    return done ? ModRefusal::none : done.error().refusal;
  }
  bool update() {
    auto staged = stage(modsPath, source());
    return staged && updateMod(modsPath, "docs", std::move(*staged), "{}");
  }
  // Reads through the enabled link, so a disabled mod gives `(none)` although its copy is in the
  // store.
  std::string installed() { return test.read("mods/docs/bin/run"); }
  std::vector<std::string> names(const std::string& folder) {
    std::vector<std::string> found;
    const auto entries = fs::list(fs::openDir(fs::here, test.path(folder)).value());
    for (const fs::Entry& entry : *entries) found.push_back(entry.name);
    return found;
  }

  TestFolder test;
  std::string modsPath = test.path("mods");
};

TEST_F(ModChanges, FromFirstUseToRemoval) {
  EXPECT_EQ(add(), ModRefusal::none);
  EXPECT_EQ(installed(), "one");
  // The source was written with mode 0755, and the copy has to keep the owner's right to run it.
  EXPECT_EQ(fs::statPath(fs::here, test.path("mods/docs/bin/run"))->mode & 0100, 0100u);
  EXPECT_EQ(add(), ModRefusal::alreadyInstalled);
  write("two");
  EXPECT_TRUE(enableMod(modsPath, "docs", false));
  EXPECT_TRUE(update());  // and it stays off
  EXPECT_EQ(installed(), "(none)");
  EXPECT_TRUE(enableMod(modsPath, "docs", true));
  // The second time there is nothing to rename, which is a success too.
  EXPECT_TRUE(enableMod(modsPath, "docs", true));
  EXPECT_EQ(installed(), "two");
  // The update dropped the copy with `one`, since nobody read it.
  EXPECT_EQ(names("mods/.store").size(), 1u);
  EXPECT_TRUE(removeMod(modsPath, "docs"));
  EXPECT_EQ(removeMod(modsPath, "docs").error().refusal, ModRefusal::notInstalled);
  EXPECT_THAT(names("mods/.store"), IsEmpty());
  EXPECT_THAT(names("mods/.fetch"), IsEmpty());
  EXPECT_THAT(names("mods/.locks/pins"), IsEmpty());
}

TEST_F(ModChanges, ACopyThatIsReadOutlivesItsMod) {
  EXPECT_EQ(add(), ModRefusal::none);
  {
    // Keeps the copy with `one` in use until the block ends.
    const auto reader = scanInstalled(modsPath);
    write("two");
    EXPECT_TRUE(update());
    EXPECT_TRUE(removeMod(modsPath, "docs"));
    EXPECT_EQ(fs::readFile(fs::here, reader->mods[0].path + "/bin/run"), "one");
  }
  write("three");
  EXPECT_EQ(add(), ModRefusal::none);
  // The update stored `two` beside `one`, and the removal could drop only `two`. With the reader
  // gone, this add clears `one` away and leaves `three`.
  EXPECT_EQ(names("mods/.store").size(), 1u);
}

TEST_F(ModChanges, NothingButFilesAndFoldersComesIn) {
  test.write("secret", "secret");
  const auto link = [&](const std::string& name) {
    EXPECT_TRUE(runtime::io().makeLink(test.path("secret"), fs::here, test.path("source/" + name)));
  };
  const std::pair<std::function<void()>, ModRefusal> cases[] = {
      {[&] { link("notes"); }, ModRefusal::symlink},
      {[&] { link("bin/notes"); }, ModRefusal::symlink},
      {[&] { test.write("source/.tarv-mod-source.json", "{}"); }, ModRefusal::reservedSourceFile},
      {[&] {
         std::string deep = test.path("source");
         // With the source as level 0, the innermost folder is at level 64, the first that
         // contentDigest() refuses.
         for (int i = 0; i < 64; ++i) deep += "/a";
         EXPECT_TRUE(fs::makePathRecursive(deep));
       },
       ModRefusal::limitsExceeded},
  };
  for (const auto& [spoil, refusal] : cases) {
    // Each case gets a new source, or what spoiled the one before could decide the refusal.
    EXPECT_TRUE(fs::deleteTree(fs::here, test.path("source")));
    write("one");
    spoil();
    EXPECT_EQ(add(), refusal);
    // contentDigest() passes over a source record at the top, as store() puts one into each copy,
    // so this is the one case here that still has a digest.
    EXPECT_EQ(contentDigest(test.path("source")).has_value(), refusal == ModRefusal::reservedSourceFile);
  }
  // Each refused stage was deleted by its StagedMod.
  EXPECT_THAT(names("mods/.fetch"), IsEmpty());
}

// Puts a link in the place of a file that was a file when the folder was listed.
class SwappingIo : public Io {
 public:
  explicit SwappingIo(std::function<void()> swap) : swap_(std::move(swap)) {}
  Result<std::vector<native::Entry>> list(const native::Handle& folder) override {
    auto entries = Io::list(folder);
    const bool isSource =
        entries && std::ranges::find(*entries, "mod.json", &native::Entry::name) != entries->end();
    // The entries were taken before the swap, so the caller goes on with a listing that is out of
    // date. Emptying swap_ first makes it run once, even if the swap itself lists folders through
    // this object.
    if (isSource && swap_) std::exchange(swap_, nullptr)();
    return entries;
  }

 private:
  std::function<void()> swap_;
};

TEST_F(ModChanges, ALinkThatTakesAFilesPlaceMeanwhileIsRefused) {
  // Once in the place of a file and once in that of a folder.
  for (const std::string place : {"mod.json", "bin"}) {
    SwappingIo io([&] {
      EXPECT_TRUE(fs::deleteTree(fs::here, test.path("source/" + place)));
      EXPECT_TRUE(Io().makeLink(test.path("elsewhere"), fs::here, test.path("source/" + place)));
    });
    EXPECT_TRUE(fs::makePathRecursive(test.path("elsewhere")));
    const runtime::UseIo use(io);
    EXPECT_EQ(add(), ModRefusal::symlink) << place;
    EXPECT_TRUE(fs::deleteTree(fs::here, test.path("source")));
    write("one");
  }
}

TEST_F(ModChanges, WhatTheUserSawIsInstalled) {
  auto staged = stage(modsPath, source());
  // The stage was filled before this, so it still holds `one`.
  write("changed while the user reads");
  EXPECT_TRUE(addMod(modsPath, "docs", std::move(*staged), "{}"));
  EXPECT_EQ(installed(), "one");
}

TEST_F(ModChanges, WhateverGoesWrongTheOldOrTheNewCopyStands) {
  faultAtEveryChange(
      FaultyIo::Fault::stops,
      [&] {
        // Begins with `one` installed and `two` waiting in the source, so that the update can be
        // told by its text.
        EXPECT_TRUE(fs::deleteTree(fs::here, modsPath));
        write("one");
        EXPECT_EQ(add(), ModRefusal::none);
        write("two");
      },
      [&] { (void)update(); },
      [&] {
        // The link changes by a single rename, so it leads to one copy or the other, whichever
        // step failed.
        EXPECT_THAT(installed(), AnyOf("one", "two"));
        EXPECT_TRUE(update());  // clears up what was left
        EXPECT_EQ(names("mods/.store").size(), 1u);
        // No link that was only begun, `.docs.link-` and an id, may be left here.
        EXPECT_THAT(names("mods"), ElementsAre(".fetch", ".locks", ".store", "docs"));
      });
}

TEST_F(ModChanges, TheDigestChangesWithEveryFile) {
  const auto digest = [&] { return contentDigest(test.path("source")); };
  const auto first = digest();
  test.write("source/.git", "passed over");
  EXPECT_EQ(digest(), first);
  write("two");
  const auto second = digest();
  // `two` is as long as `one`, so the bytes themselves have to make the difference.
  EXPECT_NE(first, second);
  // Content and mode stay the same; the path alone differs, and it is part of the digest.
  EXPECT_TRUE(fs::renameEntry(fs::here, test.path("source/bin/run"), fs::here, test.path("source/bin/go")));
  EXPECT_NE(second, digest());
}

}  // namespace
}  // namespace tarv::mods
