// A session whose earlier turns were summed up.
#include <gmock/gmock.h>

#include "engine/base/files/faulty_io.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// Both steps make the same call; for the text "a" their outputs are "1 a" and "2 a". With two
// steps in each turn, a compaction can cut inside one.
AnsweredTurn turn(std::string text) {
  const ToolCall called = call("c" + text);
  return {.user = {.text = text},
          .assistant = "answer",
          .turn = {.steps = {{.calls = {called}, .results = {result(called, "1 " + text)}},
                             {.calls = {called}, .results = {result(called, "2 " + text)}}}}};
}

// Writes a history as one line: a summary as its text, a turn as its prompt and the number of
// steps it still has. "S1 b/1 c/2 " is a summary, then b with one step left, then c with both.
std::string told(const std::vector<ConversationFrame>& history) {
  std::string told;
  for (const ConversationFrame& frame : history) {
    if (const auto* summary = std::get_if<CompactedSummary>(&frame))
      told += summary->summary + " ";
    else
      told += inputOf(frame)->text + "/" + std::to_string(recordOf(frame)->steps.size()) + " ";
  }
  return told;
}

TEST_F(SessionTest, GoesOnWithASummaryOfItsBeginning) {
  auto session = create();
  for (const char* text : {"a", "b", "c"}) ASSERT_TRUE(session->commitTurn(turn(text)));
  // Takes away one turn and one step of the next: a is gone and b keeps one of its two steps.
  ASSERT_TRUE(session->compact({"S1", 1, 1}, {1, 1}));
  EXPECT_EQ(told(session->load()->history), "S1 b/1 c/2 ");
  // Counted in what the first has left.
  ASSERT_TRUE(session->compact({"S2", 1, 2}, {0, 1}));
  EXPECT_EQ(told(session->load()->history), "S2 b/0 c/2 ");

  // While a turn runs, it counts as the last one.
  const AnsweredTurn running = turn("d");
  ASSERT_TRUE(session->saveStep({.user = running.user, .turn = running.turn}));
  // The history is now b/0, c/2 and the running d/2, so two turns and one step go. The commit
  // below brings d with both steps, yet only the one after the cut may show.
  ASSERT_TRUE(session->compact({"S3", 2, 3}, {2, 1}));
  ASSERT_TRUE(session->commitTurn(running));
  EXPECT_EQ(told(session->load()->history), "S3 d/1 ");
  ASSERT_TRUE(session->compact({"S4", 1, 4}, {1}));
  ASSERT_TRUE(session->close());
  EXPECT_EQ(told(reopened(session->id())), "S4 ");
}

class CompactionFaultTest : public SessionTest, public testing::WithParamInterface<FaultyIo::Fault> {};

// Whatever happens on the way: the session is as before, or compacted with all its saved texts.
TEST_P(CompactionFaultTest, HappensWhollyOrNotAtAll) {
  std::unique_ptr<Session> session;
  int compacted = 0, before = 0;
  faultAtEveryChange(
      GetParam(),
      [&] {
        session = create();
        for (const char* text : {"a", "b"}) ASSERT_TRUE(session->commitTurn(turn(text)));
      },
      [&] {
        // The summary is written only after both texts were saved, so a log that has it implies
        // that they are there.
        if (session->saveNamed("compacted-M1.txt", "turn one") &&
            session->saveNamed("compacted-T1.txt", "call"))
          (void)session->compact({"S", 1, 1}, {1});
      },
      [&] {
        const std::string id = session->id();
        // The log is put back as the fault left it, so that nothing written while the session is
        // destroyed can change the outcome.
        const std::string left = read(id + "/log.jsonl");
        session.reset();
        write(id + "/log.jsonl", left);
        const std::string now = told(reopened(id));
        if (now == "a/2 b/2 ") return void(++before);
        EXPECT_EQ(now, "S b/2 ");
        ++compacted;
        auto opened = Session::open(store_, id, {.host = SessionHost::ask});
        EXPECT_EQ((*opened)->readSaved("compacted-M1.txt"), "turn one");
        EXPECT_EQ((*opened)->readSaved("compacted-T1.txt"), "call");
      });
  // Both outcomes must occur, or the faults struck on one side of the compaction only.
  EXPECT_GT(before, 0);
  EXPECT_GT(compacted, 0);
}

INSTANTIATE_TEST_SUITE_P(Faults, CompactionFaultTest,
                         testing::Values(FaultyIo::Fault::fails, FaultyIo::Fault::stops,
                                         FaultyIo::Fault::powerCut));

}  // namespace
}  // namespace tarv::sessions
