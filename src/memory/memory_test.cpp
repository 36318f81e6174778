/*
 * Tests the memory notes and their search on a real database in a temporary home folder. The
 * fixture redirects the home folder before a test touches the database and closes it afterwards,
 * so no notes carry over from one test to the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "src/memory/search.h"
#include "src/store/db.h"

namespace tarv::memory {
namespace {

using testing::ElementsAre;

class Memory : public testing::Test {
 protected:
  Memory() { home::setOverride(folder_.path()); }
  // The body runs before folder_ is destroyed, so the database is closed while its folder still
  // exists.
  ~Memory() override {
    db::close();
    home::setOverride("");
  }
  // Searches as the project /work and gives the contents in the order of the results, so a limit
  // of 1 shows what came first.
  std::vector<std::string> find(std::string_view query, std::size_t limit = 25) {
    std::vector<std::string> contents;
    for (const MemoryNote& note : search_memories(list_memories(), "/work", query, limit))
      contents.push_back(note.content);
    return contents;
  }
  TestFolder folder_;
};

TEST_F(Memory, FindsWhatMatchesFirst) {
  ASSERT_TRUE(add_memory("project", "/work", "preference", "Use tabs", ""));
  ASSERT_TRUE(add_memory("global", "", "note", "Docker runs on port 2375", ""));
  ASSERT_TRUE(add_memory("project", "/other", "note", "Docker elsewhere", ""));
  ASSERT_TRUE(add_memory("global", "", "note", "部署在周五进行", ""));
  ASSERT_TRUE(add_memory("global", "", "note", "Деплой по пятницам", ""));
  EXPECT_EQ(find("how does DOCKER work", 1), std::vector<std::string>{"Docker runs on port 2375"});
  // The query has no spaces between its words and still has to find the note that shares two
  // characters with it.
  EXPECT_EQ(find("什么时候部署", 1), std::vector<std::string>{"部署在周五进行"});
  EXPECT_EQ(find("деплой", 1), std::vector<std::string>{"Деплой по пятницам"});
  // An empty query matches nothing in particular, yet it gives a result: the project's own
  // preference comes before the global notes.
  EXPECT_EQ(find("", 1), std::vector<std::string>{"Use tabs"});
}

TEST_F(Memory, StaysWithinItsRoom) {
  ASSERT_TRUE(add_memory("global", "", "note", std::string(9000, 'x') + "y", ""));
  // These notes have 201 or 202 bytes. Even 25 of them, the limit, would exceed 5000 bytes, so it
  // is the room that keeps the sum at 4000 or less.
  for (int i = 0; i < 30; ++i)
    ASSERT_TRUE(add_memory("global", "", "note", std::to_string(i) + std::string(200, 'z'), ""));
  std::size_t bytes = 0;
  for (const std::string& content : find("")) bytes += content.size();
  EXPECT_LE(bytes, 4000u);
  EXPECT_GT(bytes, 3000u);
}

TEST_F(Memory, TellsTheEngineWhatMatters) {
  const MemoryNote note = add_memory("global", "", "note", "Use tabs", "").value();
  EXPECT_THAT(memory_context("/work"),
              testing::EndsWith("secrets. Relevant memories:\n- [#1: global] Use tabs\n"));
  ASSERT_TRUE(delete_memory(note.id));
  EXPECT_THAT(memory_context(""), testing::EndsWith("or secrets."));
  // Restoring must bring the note back under its old id, 1, rather than a new one.
  ASSERT_TRUE(restore_memory(note));
  EXPECT_EQ(list_memories().at(0).id, 1);
  ASSERT_TRUE(db::set_pref("memory_enabled", false));
  EXPECT_EQ(memory_context("/work"), "");
}

TEST_F(Memory, TakesOverTheOlderFileOnce) {
  // The heading, the empty line, "ab" with under three characters and the password are left out.
  // The invalid byte is kept as the readable text \xff.
  folder_.write("memory.md", "# Notes\r\n- Likes tea \xff\r\n* Role: admin\nab\n\n- password=x\n");
  std::vector<std::string> notes;
  for (const MemoryNote& note : list_memories()) notes.push_back(note.category + ": " + note.content);
  EXPECT_THAT(notes, testing::UnorderedElementsAre("note: Likes tea \\xff", "profile: Role: admin"));
  // Listing again must not take over the same lines a second time.
  EXPECT_EQ(list_memories().size(), 2u);
}

}  // namespace
}  // namespace tarv::memory
