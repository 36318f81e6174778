/*
 * Checks the worker alone: the tests post from outside and also play the agent's thread, calling
 * beginProcessing(), takeSteering() and finishTurn() by hand. Two of them use threads of their
 * own, to meet a wait and to post a flood of input; the others run on one thread, so their order
 * of calls is fixed.
 */
#include "engine/agent/subagents/worker.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

namespace tarv {
namespace {

using WakeReason = AgentWorker::WakeReason;
using std::chrono::milliseconds;

// soon does not wait at all. longTime is a bound, so that a lost notification fails the test after
// a minute instead of hanging it.
constexpr milliseconds soon{0}, longTime{60'000};

TEST(AgentWorker, TellsWhyAWaitEnds) {
  AgentWorker worker;
  EXPECT_EQ(worker.waitForEvent(soon), std::nullopt);
  worker.postWake();
  EXPECT_EQ(worker.waitForEvent(longTime), WakeReason::wake);
  EXPECT_EQ(worker.waitForEvent(soon), std::nullopt) << "a wake counts once";

  using Act = void (*)(AgentWorker&);
  for (const auto& [act, reason] : std::vector<std::pair<Act, WakeReason>>{
           {[](AgentWorker& it) { it.postWake(); }, WakeReason::wake},
           {[](AgentWorker& it) { EXPECT_TRUE(it.postWork({.text = "a"})); }, WakeReason::work},
           {[](AgentWorker& it) { it.cancel(); }, WakeReason::stopped},
           {[](AgentWorker& it) { it.close(); }, WakeReason::stopped}}) {
    AgentWorker waiting;
    // May act before or after the wait begins; the reason must be the same. Declared after the
    // worker, so it is joined before the worker goes.
    const std::jthread other(act, std::ref(waiting));
    EXPECT_EQ(waiting.waitForEvent(longTime), reason);
  }
}

TEST(AgentWorker, HearsOfWorkAlsoWhenItIsToStop) {
  AgentWorker worker;
  EXPECT_TRUE(worker.postWork({.text = "a"}));
  worker.close();
  EXPECT_EQ(worker.waitForEvent(longTime), WakeReason::work);
  EXPECT_EQ(worker.postWork({}).error(), Error::WorkerStopped);
  EXPECT_FALSE(worker.beginProcessing(1));
}

TEST(AgentWorker, RunsOneTurnAtATimeAndCancelsTheRightOne) {
  CancelSource run;
  AgentWorker worker(run.token());
  worker.cancelTurn(2);
  const auto first = worker.beginProcessing(1);
  ASSERT_TRUE(first);
  // Refused while turn 1 runs, and the cancel noted for turn 2 survives the refusal.
  EXPECT_FALSE(worker.beginProcessing(2));
  EXPECT_FALSE(first->cancelled());
  worker.cancelTurn(1);
  EXPECT_TRUE(first->cancelled());
  worker.finishTurn();
  EXPECT_TRUE(worker.beginProcessing(2)->cancelled()) << "its cancel came before it";
  worker.finishTurn();
  const auto third = worker.beginProcessing(3);
  EXPECT_FALSE(third->cancelled());
  run.cancel();
  EXPECT_TRUE(third->cancelled());
}

// Long tools wait under this token.
TEST(AgentWorker, TellsARunningTurnThatSomethingCame) {
  AgentWorker worker;
  EXPECT_TRUE(worker.beginProcessing(1));
  // Taken before the post: takeSteering() puts a new source in place of the cancelled one, and
  // arrival() then gives the new token.
  const CancelToken waits = worker.arrival();
  EXPECT_TRUE(worker.postWork({.text = "a"}));
  EXPECT_TRUE(waits.cancelled());
  EXPECT_EQ(worker.takeSteering(SteeringBoundary::model).items.size(), 1u);
  EXPECT_FALSE(worker.arrival().cancelled());
}

TEST(AgentWorker, KeepsInputInOrder) {
  AgentWorker worker;
  const auto post = [&](std::string text, bool image = false) {
    UserInput input{.text = std::move(text)};
    if (image) input.images.push_back({.id = 1});
    EXPECT_TRUE(worker.postWork(std::move(input)));
  };
  worker.beginProcessing(1);
  post("a");
  post("b");
  EXPECT_EQ(worker.waitingCount(), 2u);
  const TakenSteering taken = worker.takeSteering(SteeringBoundary::model);
  EXPECT_EQ(taken.decision, SteeringDecision::continueTurn);
  ASSERT_EQ(taken.items.size(), 2u);
  EXPECT_EQ(taken.items[1].text, "b");

  // An image ends the turn; what waits then begins the next ones, and nothing overtakes it.
  post("c");
  post("d", true);
  EXPECT_EQ(worker.waitingCount(), 2u);
  // The image of d holds c back too, so both stay in the queue for finishTurn() to hand on.
  EXPECT_EQ(worker.takeSteering(SteeringBoundary::model).decision, SteeringDecision::handoff);
  worker.finishTurn();
  EXPECT_EQ(worker.takeWork()->text, "c");
  worker.beginProcessing(2);
  // d still waits for a turn of its own, so e does not join turn 2.
  post("e");
  EXPECT_EQ(worker.takeSteering(SteeringBoundary::finalizing).decision, SteeringDecision::none);
  worker.finishTurn();
  EXPECT_EQ(worker.takeWork()->text, "d");
  EXPECT_EQ(worker.takeWork()->text, "e");
  EXPECT_FALSE(worker.takeWork());
}

TEST(AgentWorker, LosesNothingThatManyThreadsSay) {
  constexpr int speakers = 4, each = 500;
  AgentWorker worker;
  std::vector<std::jthread> threads;
  for (int speaker = 0; speaker < speakers; ++speaker) {
    threads.emplace_back([&, speaker] {
      for (int at = 0; at < each; ++at) {
        EXPECT_TRUE(worker.postWork({.text = std::to_string(speaker), .inputSeq = std::uint64_t(at)}));
        // Multiples of 100 cancel to steer, the other multiples of 50 stop the turn: five of each
        // in 500 posts.
        if (at % 50 == 0) worker.cancel(at % 100 == 0);
      }
    });
  }
  std::map<std::string, std::uint64_t> heard;
  int count = 0;
  const auto hear = [&](const UserInput& input) {
    // heard starts at 0 for a new speaker, so a lost, doubled or overtaken input breaks the count.
    EXPECT_EQ(input.inputSeq, heard[input.text]++);
    ++count;
  };
  for (std::uint64_t turn = 1; count < speakers * each; ++turn) {
    if (worker.waitForEvent(milliseconds(50)) == WakeReason::work) hear(*worker.takeWork());
    worker.beginProcessing(turn);
    // Tries all three boundaries in one turn. What a cancel leaves behind is deferred by
    // finishTurn() and heard through takeWork().
    for (const auto boundary :
         {SteeringBoundary::model, SteeringBoundary::cancelled, SteeringBoundary::finalizing})
      std::ranges::for_each(worker.takeSteering(boundary).items, hear);
    worker.finishTurn();
  }
  EXPECT_TRUE(worker.isIdle());
}

}  // namespace
}  // namespace tarv
