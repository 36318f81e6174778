// What is left of a turn that is cancelled, closed or cut off by a crash.
#include <gmock/gmock.h>

#include <thread>

#include "engine/base/files/faulty_io.h"
#include "engine/base/system/clock.h"
#include "engine/conversation/prompt_tags.h"
#include "engine/sessions/cancel_marks.h"
#include "engine/sessions/testing.h"

namespace tarv::sessions {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// The engine dies while a command runs.
TEST_F(SessionTest, TellsWhatACrashCutOff) {
  auto session = create();
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "one"}, .assistant = "1"}));
  // The call has no result yet, which is the state in the log while a command runs.
  TurnRecord running{.steps = {{.assistant = "I run it.", .calls = {call("c1")}}}};
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}, .turn = running}));
  auto history = crash(session);
  ASSERT_THAT(history, SizeIs(2));
  const auto& cut = std::get<InterruptedTurn>(history[1]);
  EXPECT_EQ(cut.user.text, "two");
  EXPECT_TRUE(cut.failed);
  ASSERT_THAT(cut.turn.steps, SizeIs(1));
  EXPECT_EQ(cut.turn.steps[0].assistant, "I run it.");
  EXPECT_EQ(cut.turn.steps[0].calls[0].id, "c1");
  // The replay fills in this note for the model, so that the call doesn't stand there without a
  // result.
  EXPECT_EQ(cut.turn.steps[0].results[0].output, resumeNote::partlyRun);

  EXPECT_EQ(session->load()->cutOff, CutOffTurn{.crashes = 1});

  // The same prompt again goes on with that turn and takes its place.
  session->continueInterrupted(1);
  // The 1 passed above is the number of crashes read back before. It is stored with the new turn,
  // and the next crash makes it 2.
  RetryStatusSnapshot retries{1, 2};
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}}));
  ASSERT_TRUE(session->saveCallStatus({.snapshot = retries}));
  // Still two turns, not three: the repeat has the same prompt and replaces the one that was cut
  // off.
  ASSERT_THAT(crash(session), SizeIs(2));
  EXPECT_EQ(session->load()->cutOff, (CutOffTurn{2, retries}));
  session->continueInterrupted(2);
  ASSERT_TRUE(session->commitTurn(AnsweredTurn{.user = {.text = "two"}, .assistant = "2"}));
  history = session->load()->history;
  ASSERT_THAT(history, SizeIs(2));
  EXPECT_EQ(std::get<AnsweredTurn>(history[1]).assistant, "2");
  // An answered turn is final and leaves nothing to go on with.
  EXPECT_EQ(session->load()->cutOff, std::nullopt);
}

// Three calls of one answer, of which the first has ended.
class RunningCallsTest : public SessionTest {
 protected:
  RunningCallsTest() {
    record_.user.text = "Do all of it";
    record_.turn.steps = {{.assistant = "I do.",
                           .calls = {call("c1"), call("c2"), call("c3")},
                           .replay = ProviderReplay{{{}, "model-a"}, "[1]"}}};
    // EXPECT, not ASSERT: the latter returns from the function on failure, which a constructor
    // doesn't allow. After these two lines the log holds all three calls and the result of c1.
    EXPECT_TRUE(session_->saveStep(record_));
    EXPECT_TRUE(session_->saveToolResult(first_));
  }
  ModelStep& step() { return record_.turn.steps[0]; }
  // What is left of the step when the user cancels it.
  InterruptedTurn cancelled() {
    // Changes record_ itself, not a copy. A test that needs the step with all its calls has to
    // copy it before calling this.
    std::erase_if(step().calls, [](const ToolCall& call) { return call.id != "c1"; });
    step().results = {first_};
    step().replay.reset();
    // c2 is named as the call that was cut off, while c3 is no longer mentioned anywhere in the
    // turn.
    return {.user = record_.user, .call = call("c2"), .turn = record_.turn};
  }
  // What is read back, which names the saved outputs.
  ConversationFrame asSaved(InterruptedTurn turn) {
    turn.turn.steps[0].results[0] = saved(first_);
    return turn;
  }

  std::unique_ptr<Session> session_ = create();
  RecoveryCheckpoint record_;
  ToolResult first_ = result(call("c1"), "made");
};

TEST_F(RunningCallsTest, ACrashLosesNoResultThatWasReached) {
  auto history = crash(session_);
  ASSERT_THAT(history, SizeIs(1));
  const ModelStep& kept = recordOf(history[0])->steps.at(0);
  EXPECT_EQ(kept.assistant, "I do.");
  // One result for each call: the real one of c1, and the note for the two that had not ended.
  ASSERT_THAT(kept.results, SizeIs(3));
  EXPECT_EQ(kept.results[0], saved(first_));
  EXPECT_EQ(kept.results[1].output, resumeNote::partlyRun);
  EXPECT_EQ(kept.results[2].output, resumeNote::partlyRun);
}

TEST_F(RunningCallsTest, EachResultIsWrittenOnce) {
  step().results = {first_, result(call("c2"), "2"), result(call("c3"), "3")};
  // c1 was written by the constructor. This adds c2 alone, and the saveStep() after it has only c3
  // left to write.
  ASSERT_TRUE(session_->saveToolResult(step().results[1]));
  ASSERT_TRUE(session_->saveStep(record_));
  AnsweredTurn turn{.user = record_.user, .assistant = "Done.", .turn = record_.turn};
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  auto written = kinds(session_->id());
  // Had any of the saves repeated the step, there would be more than three of a kind.
  EXPECT_EQ(std::ranges::count(written, "tool_call"), 3);
  EXPECT_EQ(std::ranges::count(written, "tool_result"), 3);
  // The log gives back results in their saved form, so the expected ones are converted before they
  // are compared.
  for (ToolResult& result : turn.turn.steps[0].results) result = saved(result);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(ConversationFrame(turn)));
}

TEST_F(RunningCallsTest, ACancelKeepsWhatWasCutOff) {
  InterruptedTurn turn = cancelled();
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  // The calls missing from the cancelled turn are no reason to start again: the log may hold more
  // open calls than the turn does, and the end is added behind them.
  EXPECT_EQ(std::ranges::count(kinds(session_->id()), "superseded"), 0);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(asSaved(turn)));
}

TEST_F(RunningCallsTest, WhatTheLogCannotHoldBehindOpenCallsIsWrittenAnew) {
  InterruptedTurn turn = cancelled();
  // The note belongs behind step 1, but in the log two calls of that step are still open. So the
  // turn is superseded and written once more, which the count below shows.
  turn.turn.contextNotes = {{.text = "rules changed", .afterSteps = 1}};
  ASSERT_TRUE(session_->commitTurn(turn));
  ASSERT_TRUE(session_->close());
  EXPECT_EQ(std::ranges::count(kinds(session_->id()), "superseded"), 1);
  EXPECT_THAT(reopened(session_->id()), ElementsAre(asSaved(turn)));
}

TEST_F(RunningCallsTest, ACrashWhileATurnIsWrittenAnewLosesNothing) {
  // Copied first, because cancelled() removes two calls from record_, and the preparation has to
  // save the full step on each run.
  const RecoveryCheckpoint running = record_;
  InterruptedTurn turn = cancelled();
  turn.call.reset();  // cancelled between two calls
  std::string id;
  // Takes three parts: what prepares the session, the commit that is stopped at one of its
  // changes, and what must hold afterwards. The result of the commit is ignored, since it is meant
  // to fail.
  faultAtEveryChange(
      FaultyIo::Fault::stops,
      [&] {
        session_ = create();
        session_->continueInterrupted(0);
        ASSERT_TRUE(session_->saveStep(running));
        ASSERT_TRUE(session_->saveToolResult(first_));
      },
      [&] { (void)session_->commitTurn(turn); },
      [&] {
        id = session_->id();
        // The log is kept as the fault left it and put back once the session is gone, so that
        // nothing written while the session is destroyed can hide a loss.
        const std::string left = read(id + "/log.jsonl");
        session_.reset();
        write(id + "/log.jsonl", left);
        const auto history = reopened(id);
        // Exactly one turn, wherever the commit stopped: neither lost nor there twice.
        ASSERT_THAT(history, SizeIs(1));
        EXPECT_EQ(recordOf(history[0])->steps.at(0).results.at(0), saved(first_));
      });
  // Looks at the log of the last run. Of the two continuations, one belongs to the preparation and
  // the other to the turn that was written anew.
  EXPECT_EQ(std::ranges::count(kinds(id), "superseded"), 1);
  EXPECT_EQ(std::ranges::count(kinds(id), "turn_continued"), 2);
}

TEST_F(SessionTest, ACancelWaitsForNobodyAndIsNotedAllTheSame) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  // Large enough that saving it should still be going on when the cancel comes.
  const std::string large(30'000'000, 'x');
  std::atomic<bool> done = false;
  // Declared last, so it is joined before the session, the text and the flag that it uses are
  // destroyed.
  std::jthread busy([&] {
    EXPECT_TRUE(session->saveResult(large));
    done = true;
  });
  clock::sleepMs(20);
  session->markCancelled();
  // The save hasn't ended, so markCancelled() came back without waiting for it. The mark itself
  // may come later, which is why the test then waits for it.
  EXPECT_FALSE(done);
  EXPECT_TRUE(cancelMarks::await(std::chrono::seconds(20)));
  EXPECT_THAT(kinds(session->id()), testing::Contains("turn_cancelling"));
}

TEST_F(SessionTest, AnOwedCancelMarkIsWrittenWhenTheSessionCloses) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  setenv("TARV_TEST_CANCEL_MARK_DEFERRED", "1", 1);
  session->markCancelled();
  // Saving a step doesn't write the mark that is owed: one is still counted after it, and the log
  // doesn't have it yet.
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}, .turn = {.steps = {{.assistant = "I do."}}}}));
  EXPECT_EQ(cancelMarks::sweepDeferred(), 1u);
  EXPECT_THAT(kinds(session->id()), testing::Not(testing::Contains("turn_cancelling")));
  ASSERT_TRUE(session->close());
  unsetenv("TARV_TEST_CANCEL_MARK_DEFERRED");
  // Closing has settled the debt, so the sweep finds nothing more to write.
  EXPECT_EQ(cancelMarks::sweepDeferred(), 0u);
  EXPECT_THAT(kinds(session->id()), testing::IsSupersetOf({"turn_cancelling", "cancel"}));
}

TEST_F(SessionTest, CountsACancelledTurnAsCancelledAndAClosedOneAsCutOff) {
  auto session = create();
  ASSERT_TRUE(session->saveStep({.user = {.text = "one"}}));
  session->markCancelled();
  // No commitTurn() came before this, so it is the close that has to end the cancelled turn.
  ASSERT_TRUE(session->close());
  session = std::move(*Session::open(store_, session->id(), {}));
  ASSERT_TRUE(session->saveStep({.user = {.text = "two"}}));
  session->holdTurnEnd();
  // With the end held back, the commit is refused and the turn remains open until the session
  // closes.
  EXPECT_EQ(session->commitTurn(InterruptedTurn{.user = {.text = "two"}}).error(), Error::TurnEndHeld);
  ASSERT_TRUE(session->close());
  // The first turn ends with "cancel" and the second with "closed". The other two "closed" are
  // those of the session, one for each time it was closed.
  EXPECT_THAT(kinds(session->id()),
              ElementsAre("session_created", "prefs", "turn_started", "user", "turn_cancelling", "cancel",
                          "closed", "turn_started", "user", "turn_closing", "closed", "closed"));
}

}  // namespace
}  // namespace tarv::sessions
