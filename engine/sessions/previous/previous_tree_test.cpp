/*
 * Checks holdPreviousTree against session folders that the tests write themselves: which sessions
 * it holds, which subagents it reports as missing, and which sentence it gives for records that
 * make no sense. The session asked for is s1; a test adds subagent folders and record files, then
 * calls hold(), which waits 0 ms, so that a busy session shows at once. The records come either as
 * JSON or as the binary index, whose bytes are put together by number() and page(). A tree keeps
 * its sessions locked while it lives, so a test has to let go of one before it can hold the same
 * sessions again.
 */
#include "engine/sessions/previous/previous_tree.h"

#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/sessions/previous/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;

class PreviousTreeTest : public testing::Test {
 protected:
  Result<PreviousTree> hold() {
    reason_.clear();
    return holdPreviousTree(previous_, "s1", 0, reason_);
  }
  static std::vector<std::string> idsOf(const PreviousTree& tree) {
    std::vector<std::string> ids;
    for (const HeldPrevious& session : tree.sessions) ids.push_back(session.id);
    return ids;
  }

  // The order of these members matters: the constructor of old_ makes .tarv/sessions/s1 below
  // home_, and previous_ then opens the folder above it.
  TestFolder home_;
  PreviousFolder old_{home_.path(), "s1"};
  fs::Folder previous_ = fs::openDir(fs::here, home_.path(".tarv/sessions")).value();
  std::string reason_;
};

TEST_F(PreviousTreeTest, HoldsTheSessionAndItsSubagents) {
  PreviousFolder(home_.path(), "c1").save();
  old_.child("c1").child("gone").save();
  auto tree = hold();
  ASSERT_TRUE(tree) << reason_;
  EXPECT_THAT(idsOf(*tree), ElementsAre("s1", "c1"));
  EXPECT_THAT(tree->missing, ElementsAre("gone"));
  ASSERT_EQ(tree->records.nodes.size(), 2u);
  EXPECT_EQ(tree->records.nodes[0].lastOutcome, ChildOutcome::ok);
  // The tree from the first call still has its locks, so even the same process is refused.
  EXPECT_EQ(hold().error(), Error::SessionBusy);
  // Assigning an error destroys the tree and with it the locks.
  tree = fail(Error::None);
  EXPECT_TRUE(hold());
}

TEST_F(PreviousTreeTest, RefusesRecordsThatMakeNoSense) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"{", "subagent/children.json is not valid JSON"},
      {R"({"schema_version":3})", "subagent/children.json UnsupportedSchema"},
      {R"({"schema_version":2,"parent_id":"s2","generation":1,"children":[]})",
       "subagent/children.json InvalidState"},
      {R"({"schema_version":2,"parent_id":"s1","generation":1,"children":[{"id":"../x"}]})",
       "subagent/children.json InvalidState"},
  };
  for (const auto& [text, reason] : cases) {
    // This overwrites the text of the round before. A failed hold must also leave no lock behind,
    // else the next round would get SessionBusy.
    old_.file("subagent/children.json", text);
    EXPECT_EQ(hold().error(), Error::InvalidSessionFormat);
    EXPECT_EQ(reason_, reason);
  }
}

// The lowest byte comes first: number(65, 2) is the bytes 41 00 in hex.
std::string number(std::uint64_t value, int size = 8) {
  std::string bytes;
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(value >> 8 * i);
  return bytes;
}

std::string page(std::uint64_t page, std::initializer_list<std::string_view> names) {
  std::string bytes = "FXRELP01" + number(1, 4) + number(page);
  for (std::string_view name : names)
    bytes += number(1, 1) + number(UINT64_MAX) + number(name.size(), 2) + std::string(name);
  for (std::size_t i = names.size(); i < 64; ++i) bytes += number(0, 1) + number(0) + number(0, 2);
  return bytes;
}

TEST_F(PreviousTreeTest, ReadsTheIndexOfOlderSessions) {
  for (const char* id : {"c1", "c2", "c3"}) PreviousFolder(home_.path(), id).save();
  const auto writeIndex = [&](std::uint64_t slots) {
    old_.file("subagent/relationship-index.bin", "FXRELH01" + number(1, 4) + number(0) + number(slots) +
                                                     number(0) + number(0) + number(0) + number(0) +
                                                     std::string(16, '\0') + number(0) + number(0, 1) +
                                                     number(UINT64_MAX) + number(UINT64_MAX) + number(0, 2));
  };
  // 65 slots need two pages, 64 on the first and one on the second.
  writeIndex(65);
  old_.file("subagent/relationship-page-0000000000000000.bin", page(0, {"c1", "c1", "c2"}));
  EXPECT_FALSE(hold());
  EXPECT_EQ(reason_, "subagent/relationship-page-0000000000000001.bin is missing");
  old_.file("subagent/relationship-page-0000000000000001.bin", page(1, {"c3", "c4"}));
  {
    // c4 lies in the second slot of page 1, past the 65th, and isn't taken up; c1 stands there
    // twice and is held once. The block ends the hold before the next one.
    const auto tree = hold();
    ASSERT_TRUE(tree) << reason_;
    EXPECT_THAT(idsOf(*tree), ElementsAre("s1", "c1", "c2", "c3"));
  }

  old_.file("subagent/relationship-page-0000000000000001.bin", page(1, {"c3"}) + "x");
  EXPECT_FALSE(hold());
  EXPECT_EQ(reason_, "subagent/relationship-page-0000000000000001.bin can't be read (InvalidIndex)");
}

}  // namespace
}  // namespace tarv::sessions
