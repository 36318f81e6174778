/*
 * Tests scanning, pinning and fingerprints on real folders and links in a temporary folder. The
 * fixture builds a mods folder by hand, with copies in .store and links beside it, so that a test
 * can leave out or falsify one piece at a time. The race with an update is played through an Io
 * that changes the disk at the moment of locking.
 */
#include "engine/mods/installed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/io.h"
#include "engine/base/files/test_folder.h"
#include "engine/mods/layout.h"

namespace tarv::mods {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class InstalledMods : public testing::Test {
 protected:
  InstalledMods() { EXPECT_TRUE(fs::makePathRecursive(modsPath + "/.store")); }

  // The ID is one character repeated 16 times, so it has to be a digit or a letter from a to f:
  // 'a' gives docs-aaaaaaaaaaaaaaaa. Without a manifestName the manifest carries the mod's own
  // name.
  void copy(const std::string& name, char id, std::string_view manifestName = "") {
    const std::string folder = ".store/" + copyName(name, std::string(16, id));
    EXPECT_TRUE(fs::makePathRecursive(modsPath + "/" + folder + "/skills"));
    test.write(
        "mods/" + folder + "/mod.json",
        R"({"name": ")" + std::string(manifestName.empty() ? name : manifestName) + R"(", "version": "1"})");
  }
  // The target isn't checked, so a test can make broken links. A relative target counts from the
  // mods folder, where the link stands.
  void link(const std::string& name, const std::string& target) {
    EXPECT_TRUE(runtime::io().makeLink(target, fs::here, modsPath + "/" + name));
  }
  // The suffix ".off" installs a mod that is switched off; the copy keeps the plain name.
  void install(const std::string& name, char id = 'a', const std::string& suffix = "") {
    copy(name, id);
    link(name + suffix, linkTarget(name, std::string(16, id)));
  }
  std::vector<std::string> names(const PinnedSet& set) {
    std::vector<std::string> result;
    for (const PinnedMod& mod : set.mods) result.push_back(mod.name);
    return result;
  }

  TestFolder test;
  // Has to stand after `test`, since members are initialized in the order of their declaration.
  std::string modsPath = test.path("mods");
};

TEST_F(InstalledMods, AreThoseThatAreOnAndWhole) {
  install("docs");
  install("off", 'a', ".off");
  install("both");
  link("both.off", linkTarget("both", std::string(16, 'a')));
  link("broken", linkTarget("broken", std::string(16, 'a')));
  // Broken as well, but switched off, so no warning is expected for it.
  link("broken-off.off", "nowhere");
  copy("renamed", 'a', "other");
  link("renamed", linkTarget("renamed", std::string(16, 'a')));
  copy("thief", 'a');
  link("thief", linkTarget("docs", std::string(16, 'a')));  // its manifest names another mod
  // Its manifest is whole and carries the right name, so the list finds no fault; pinIn refuses it
  // because the target doesn't begin with .store/. Hence the warning "mod link is invalid." and
  // not "mod link is broken".
  link("outside", "../elsewhere");
  EXPECT_TRUE(fs::makePathRecursive(test.path("elsewhere")));
  test.write("elsewhere/mod.json", R"({"name": "outside", "version": "1"})");
  EXPECT_TRUE(fs::makePathRecursive(modsPath + "/folder"));
  link("Upper", ".store");

  const auto set = scanInstalled(modsPath);
  ASSERT_TRUE(set);
  EXPECT_THAT(names(*set), ElementsAre("docs"));
  // Sorted by bytes, which puts "Upper" before the lowercase names.
  EXPECT_THAT(set->warnings,
              ElementsAre("mod Upper: invalid mod name", "mod both: has both enabled and disabled links",
                          "mod broken: mod link is broken", "mod folder: mod entry is not a symbolic link",
                          "mod outside: mod link is invalid.", "mod renamed: mod.json names a different mod",
                          "mod thief: mod.json names a different mod"));
  const auto folders = contentFolders(*set, "skills");
  ASSERT_EQ(folders.size(), 1u);
  EXPECT_EQ(folders[0].path, modsPath + "/.store/docs-aaaaaaaaaaaaaaaa/skills");
  EXPECT_THAT(contentFolders(*set, "agents"), IsEmpty());
}

TEST_F(InstalledMods, AreAtMost32) {
  // From 10 to 42 these are 33 mods, one more than mostMods.
  for (int i = 10; i < 43; ++i) install("mod" + std::to_string(i));
  const auto set = scanInstalled(modsPath);
  ASSERT_TRUE(set);
  EXPECT_EQ(set->mods.size(), 32u);
  EXPECT_THAT(set->warnings, ElementsAre("more than 32 mods are installed; extra mods were skipped."));
}

TEST_F(InstalledMods, CostNothingWhenThereAreNone) {
  const auto set = scanInstalled(test.path("missing"));
  ASSERT_TRUE(set);
  EXPECT_THAT(set->mods, IsEmpty());
  // Looking for mods must not create the folder.
  EXPECT_FALSE(fs::exists(fs::here, test.path("missing")));
  EXPECT_EQ(set->fingerprint, folderFingerprint(test.path("missing")));
}

// Swaps the mod's link, and deletes the old copy, between the moment when the link is read and the pin.
class SwappingIo : public Io {
 public:
  explicit SwappingIo(std::function<void()> swap) : swap_(std::move(swap)) {}
  Result<bool> tryLock(const native::Handle& file, native::LockKind kind) override {
    // The member is emptied before the function runs, so the swap happens once, and a lock taken
    // during the swap or in a later round goes straight through.
    if (swap_) std::exchange(swap_, nullptr)();
    return Io::tryLock(file, kind);
  }

 private:
  std::function<void()> swap_;
};

TEST_F(InstalledMods, AnUpdateMeanwhileGivesTheNewCopy) {
  install("docs", 'a');
  copy("docs", 'b');
  SwappingIo io([&] {
    EXPECT_TRUE(fs::deleteFile(fs::here, modsPath + "/docs"));
    link("docs", linkTarget("docs", std::string(16, 'b')));
    EXPECT_TRUE(fs::deleteTree(fs::here, modsPath + "/.store/docs-aaaaaaaaaaaaaaaa"));
  });
  // Put in place after the mods are built, so the first lock it sees is the one pinByName takes.
  // By then the link to the "a" copy has been read; pinCopy locks that name, finds the copy gone,
  // and the second round pins "b".
  const runtime::UseIo use(io);
  const auto mod = pinByName(modsPath, "docs");
  ASSERT_TRUE(mod);
  EXPECT_EQ(mod->id, std::string(16, 'b'));
}

TEST_F(InstalledMods, ACopyThatIsBeingDeletedIsBusy) {
  install("docs");
  const auto folder = fs::openDir(fs::here, modsPath);
  // Taken without asking for a shared lock, the way somebody who deletes the copy holds it. It has
  // to live until pinByName has given up after its 20 ms.
  const auto lock = fs::acquireLockFile(openPins(*folder).value(), "docs-aaaaaaaaaaaaaaaa", 0);
  ASSERT_TRUE(lock);
  EXPECT_EQ(pinByName(modsPath, "docs", 20).error(), Error::LockBusy);
}

TEST_F(InstalledMods, EveryChangeOfALinkChangesTheFingerprint) {
  install("docs");
  const std::uint64_t first = folderFingerprint(modsPath);
  EXPECT_EQ(first, folderFingerprint(modsPath));
  // The target stays the same and just the name changes, so this shows that names count in the
  // fingerprint too.
  EXPECT_TRUE(fs::renameEntry(fs::here, modsPath + "/docs", fs::here, modsPath + "/docs.off"));
  const std::uint64_t off = folderFingerprint(modsPath);
  EXPECT_NE(first, off);
  EXPECT_TRUE(fs::deleteFile(fs::here, modsPath + "/docs.off"));
  EXPECT_NE(off, folderFingerprint(modsPath));
  // The copy is still in .store, but without a link the folder counts as empty.
  EXPECT_EQ(0u, folderFingerprint(modsPath));
}

}  // namespace
}  // namespace tarv::mods
