/*
 * Commits turns to a stored session and pages through its log: sizes and cursors across pages, a
 * damaged record, cursors that don't fit, and a call whose result an older turn has saved.
 * addTurn() makes turns of a known number of updates, from which the expected cuts follow.
 */
#include "engine/acp/updates/history_page.h"

#include <fmt/format.h>

#include "engine/acp/updates/testing.h"
#include "engine/sessions/testing.h"
#include "engine/tools/rows.h"

namespace tarv::acp {
namespace {

const std::vector<ToolDef> tools{toolRows::readFile, toolRows::readToolResult};

struct HistoryPages : sessions::StoreTest {
  void SetUp() override { session = *sessions::Session::create(store_, {.workspace = "/work"}, {}); }

  // A turn of so many updates.
  void addTurn(const std::string& name, std::size_t updates) {
    AnsweredTurn turn{.user = {.text = name}, .assistant = name + " done"};
    // The user's text and the last answer are two updates, and the steps make up the rest: 10
    // updates need 8 steps. Fewer than 2 can't be made.
    for (std::size_t i = 2; i < updates; ++i)
      turn.turn.steps.push_back({.assistant = fmt::format("{} {}", name, i), .calls = {}, .results = {}});
    ASSERT_TRUE(session->commitTurn(turn));
  }
  HistoryPager pager() {
    // Takes the log as it is now: turns committed later lie past the end that this pager knows.
    return HistoryPager(session->source().value(), {.tools = tools, .workspace = "/work"});
  }
  static std::string textOf(const std::string& update) {
    return std::string(json::textMember(*json::parse(update)->find("content"), "text"));
  }

  std::unique_ptr<sessions::Session> session;
};

TEST_F(HistoryPages, ReachTheWholeConversationFromItsEnd) {
  addTurn("one", 10);
  addTurn("two", 300);
  addTurn("three", 56);
  HistoryPager history = pager();
  HistoryPage page = history.newest();
  ASSERT_EQ(page.updates.size(), 256u);
  EXPECT_EQ(textOf(page.updates.back()), "three done");
  ASSERT_TRUE(page.cursor);
  // 56 and 300 updates make 356, so the first 100 of the second turn don't fit in the 256.
  EXPECT_EQ(page.cursor->part, 100u);
  addTurn("four", 2);  // what comes later belongs to no older page

  std::string kept;
  json::JsonWriter out(kept);
  page.cursor->write(out);
  const auto cursor = HistoryCursor::read(*json::parse(kept));
  ASSERT_TRUE(cursor);
  page = history.before(*cursor);
  // The 100 still owed of the second turn and the 10 of the first.
  ASSERT_EQ(page.updates.size(), 110u);
  EXPECT_EQ(textOf(page.updates.front()), "one");
  EXPECT_EQ(textOf(page.updates[10]), "two");
  EXPECT_FALSE(page.cursor);
  EXPECT_FALSE(page.damaged);
}

TEST_F(HistoryPages, GoOnBeforeDamage) {
  for (const char* name : {"one", "two", "three"}) addTurn(name, 3);
  const std::string path = session->source()->blobPath + "/../log.jsonl";
  std::string log = *fs::readFile(fs::here, path);
  // Turns the 't' into a 'u': the record keeps its length and stays well-formed, so its form alone
  // doesn't show the damage.
  log[log.find("two done")] ^= 1;
  ASSERT_TRUE(fs::writeFile(fs::here, path, log));
  const HistoryPage page = pager().newest();
  EXPECT_TRUE(page.damaged);
  EXPECT_EQ(textOf(page.updates.front()), "one");
  EXPECT_EQ(textOf(page.updates.back()), "three done");
}

TEST_F(HistoryPages, SayWhenTheLogIsAnotherOne) {
  addTurn("one", 300);
  HistoryPager history = pager();
  const HistoryCursor cursor = *history.newest().cursor;
  HistoryCursor others[] = {cursor, cursor, cursor};
  // The turn has just 300 updates, so 400 can't be owed.
  others[0].part = 400;
  others[1].turn.seq += 1;
  // No record starts at this offset.
  others[2].last.offset -= 1;
  for (const HistoryCursor& other : others) {
    const HistoryPage page = history.before(other);
    EXPECT_TRUE(page.damaged && page.updates.empty() && !page.cursor);
  }
  // In this order: a seq of 0, a turn that starts after the end, a sixth member, a negative
  // number, and no object at all.
  for (const std::string_view text : {R"({"offset":0,"seq":0,"part":0,"end":9,"endSeq":9})",
                                      R"({"offset":10,"seq":1,"part":0,"end":9,"endSeq":9})",
                                      R"({"offset":0,"seq":1,"part":0,"end":9,"endSeq":9,"more":1})",
                                      R"({"offset":-1,"seq":1,"part":0,"end":9,"endSeq":9})", "7"})
    EXPECT_FALSE(HistoryCursor::read(*json::parse(text))) << text;
}

TEST_F(HistoryPages, NameWhatAnOlderPageHasSaved) {
  const std::string handle = *session->saveResult("all of it");
  AnsweredTurn first{.user = {.text = "one"}, .assistant = "1"};
  first.turn.steps = {
      {.calls = {{.id = "a", .name = "read_file", .arguments = R"({"path":"big.txt"})"}},
       .results = {{.callId = "a", .toolName = "read_file", .output = "all", .outputHandle = handle}}}};
  AnsweredTurn last{.user = {.text = "last"}, .assistant = "2"};
  last.turn.steps = {
      {.calls = {{.id = "b", .name = "read_tool_result", .arguments = R"({"handle":")" + handle + "\"}"}},
       .results = {{.callId = "b", .toolName = "read_tool_result", .output = "all of it"}}}};
  ASSERT_TRUE(session->commitTurn(first));
  // Enough to fill the page, so newest() doesn't read the turn that saved the result.
  addTurn("between", 300);
  ASSERT_TRUE(session->commitTurn(last));

  HistoryPager history = pager();
  HistoryPage page = history.newest();
  ASSERT_EQ(page.openCalls.size(), 1u);
  // Kept here, since naming the call removes its entry.
  const std::size_t index = page.openCalls[0].index;
  history.nameOpenCalls(page);
  EXPECT_TRUE(page.openCalls.empty());
  EXPECT_TRUE(page.updates[index].contains("more output from big.txt")) << page.updates[index];
}

}  // namespace
}  // namespace tarv::acp
