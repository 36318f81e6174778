// What was reported as finished survives: an engine that is killed, a disk that is full, a power failure.
#include <gmock/gmock.h>

#include <iostream>
#include <random>

#include "engine/base/files/faulty_io.h"
#include "engine/base/files/test_folder.h"
#include "engine/base/system/env.h"
#include "engine/base/system/process.h"
#include "engine/sessions/list.h"
#include "engine/sessions/open.h"
#include "engine/sessions/testing.h"
#include "native/folders.h"

namespace tarv::sessions {
namespace {

// One turn with a tool call, recorded as the turn loop does it. Returns once the turn is finished.
Result<> runTurn(Session& session, int number) {
  // The number can be read back from the text: answeredIn skips the five characters of "turn ".
  // The steps below save the prompt, then the call, then its result, so that a crash can fall
  // between any two of them.
  std::string name = "turn " + std::to_string(number);
  RecoveryCheckpoint turn{.user = {.text = name}};
  TRY(session.saveStep(turn));
  ToolCall call{.id = "c", .name = "shell", .arguments = "{}"};
  turn.turn.steps = {{.assistant = "I run it.", .calls = {call}}};
  TRY(session.saveStep(turn));
  turn.turn.steps[0].results = {
      {.callId = "c", .toolName = "shell", .output = name + std::string(9000, '.')}};
  TRY(session.saveStep(turn));
  // Odd turns write this record before the commit and even ones don't, so both orders of records
  // meet the faults.
  if (number % 2) TRY(session.addUsage({.input = 1}));  // not every provider tells it
  return session.commitTurn(
      AnsweredTurn{.user = turn.user, .assistant = "answer " + name, .turn = turn.turn});
}

// The answered turns of a history, by number; the others must be marked as interrupted.
std::vector<int> answeredIn(const std::vector<ConversationFrame>& history) {
  std::vector<int> numbers;
  for (const ConversationFrame& frame : history) {
    const auto* answered = std::get_if<AnsweredTurn>(&frame);
    if (!answered) {
      EXPECT_TRUE(std::holds_alternative<InterruptedTurn>(frame));
      continue;
    }
    EXPECT_EQ(answered->assistant, "answer " + answered->user.text);
    EXPECT_EQ(answered->turn.steps.at(0).results.at(0).output, answered->user.text + std::string(9000, '.'));
    // "turn 12" gives 12.
    numbers.push_back(std::stoi(answered->user.text.substr(5)));
  }
  return numbers;
}

// The session opens, holds every finished turn, and goes on.
void expectWhole(const std::string& home, const std::vector<int>& finished) {
  auto store = std::make_shared<SessionStore>(home);
  // The engine may have stopped before there was a session at all. That is fine only if it has
  // reported no turn as finished.
  if (finished.empty() && !listSessions(*store, {})->sessions.size()) return;
  // With no time to wait, a lock that outlives its dead engine would fail the test here.
  auto session = resumeSession(store, {}, "/srv", {.lockWaitMs = 0});
  ASSERT_TRUE(session) << errorName(session.error());
  auto loaded = (*session)->load();
  ASSERT_TRUE(loaded) << errorName(loaded.error());
  std::vector<int> kept = answeredIn(loaded->history);
  // More may be kept than was reported: a turn can be stored just before the crash hides its
  // success. Kept 1, 2, 3 with 1, 2 reported passes, the reverse doesn't. Both lists must be
  // sorted, which they are as numbers only rise.
  EXPECT_TRUE(std::ranges::includes(kept, finished))
      << testing::PrintToString(kept) << testing::PrintToString(finished);
  // The number lies above those that the tests give out, and the turn shows that the session can
  // still be written.
  ASSERT_TRUE(runTurn(**session, 1'000'000));
  // Closes the session, which brings its line of the index up to date before that is read.
  session->reset();
  auto index = IndexFile::read(**store->root());
  ASSERT_TRUE(index);
  // Neither a half-written line nor a second session may be left in the index.
  EXPECT_EQ(index->skipped, 0u);
  EXPECT_EQ(index->entries().size(), 1u);
}

class FaultTest : public testing::TestWithParam<FaultyIo::Fault> {};

TEST_P(FaultTest, LosesNoFinishedTurn) {
  std::optional<TestFolder> home;
  std::vector<int> finished;
  faultAtEveryChange(
      GetParam(),
      [&] {
        // Both belong to one round: turns of an earlier folder can't be expected in a new one.
        home.emplace();
        finished.clear();
      },
      [&] {
        auto store = std::make_shared<SessionStore>(home->path());
        auto session = Session::create(store, {.workspace = "/srv", .host = SessionHost::ask}, {});
        ASSERT_TRUE(session);
        // A failed turn doesn't end the loop. Later ones are tried in the same session, and those
        // that report success must survive, too.
        for (int turn = 1; turn <= 3; ++turn)
          if (runTurn(**session, turn)) finished.push_back(turn);
      },
      [&] {
        FaultyIo quick(INT_MAX, FaultyIo::Fault::fails);  // has no fault and waits for no disk
        runtime::UseIo use(quick);
        expectWhole(home->path(), finished);
      });
  // Without a fault all three turns must succeed, or the rounds before would prove little.
  EXPECT_THAT(finished, testing::ElementsAre(1, 2, 3));  // the last round had no fault
}

INSTANTIATE_TEST_SUITE_P(Disk, FaultTest,
                         testing::Values(FaultyIo::Fault::fails, FaultyIo::Fault::stops,
                                         FaultyIo::Fault::powerCut));

// Runs in a process of its own, which KillTest starts and kills.
TEST(KilledEngine, WritesTurnsUntilItIsKilled) {
  // In a normal run of all tests the variable isn't set and this test is skipped, as its loop has
  // no end.
  auto home = env::get("TARV_TEST_KILLED_HOME");
  if (!home) GTEST_SKIP() << "started by KillTest";
  auto store = std::make_shared<SessionStore>(std::string(*home));
  // The first round finds nothing to resume and creates the session; later rounds go on with what
  // the killed engine left.
  auto session = resumeSession(store, {}, "/srv", {.host = SessionHost::ask, .lockWaitMs = 0});
  if (!session) session = Session::create(store, {.workspace = "/srv", .host = SessionHost::ask}, {});
  ASSERT_TRUE(session);
  int first = std::stoi(std::string(env::get("TARV_TEST_FIRST_TURN").value()));
  std::cout << "ready\n" << std::flush;
  for (int turn = first;; ++turn) {
    ASSERT_TRUE(runTurn(**session, turn));
    // Told only after the commit has returned, and flushed at once: the other process takes each
    // such line as a promise that the turn survives.
    std::cout << "finished " << turn << "\n" << std::flush;
  }
}

// All rounds share one folder, so each engine starts from what the last kill left behind. The seed
// repeats the delays, though not the exact place of a kill.
void killAgainAndAgain(int rounds, unsigned seed) {
  std::mt19937 random(seed);
  TestFolder home;
  std::vector<int> finished;
  env::Map environment = env::all();
  environment["TARV_TEST_KILLED_HOME"] = home.path();
  for (int round = 0; round < rounds; ++round) {
    // Round 2 starts with turn 2000. The numbers stay unique and rising as long as a round
    // finishes fewer than 1000 turns, and a round lasts only milliseconds.
    environment["TARV_TEST_FIRST_TURN"] = std::to_string(round * 1000);
    auto engine =
        process::startChild({.arguments = {native::ownExecutable(), "--gtest_filter=KilledEngine.*"},
                             .environment = environment});
    ASSERT_TRUE(engine);
    native::PipeSet output;
    output.add(std::move(engine->output()));
    auto listen = [&] { return output.wait(-1) == native::PipeSet::Event::bytes; };
    // Refers to the text as it grows, so each wait below adds to what is searched here.
    const std::string& told = output.text(0);
    while (!told.contains("ready\n")) ASSERT_TRUE(listen()) << told;
    // Up to 40 ms after "ready", so that the kill falls at varying points of a turn.
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 40'000));
    // What the engine wrote before its end is still in the pipe, so it is read to the end before
    // the finished turns are counted.
    engine->terminate(true);
    while (listen()) continue;
    EXPECT_FALSE(told.contains("FAILED")) << told;
    for (std::size_t at = 0; (at = told.find("finished ", at)) != told.npos; ++at)
      finished.push_back(std::stoi(told.substr(at + 9)));
    // The failure may come from another thread of the same test; then these rounds end early as
    // well.
    if (testing::Test::HasFailure()) return;
  }
  // Checked once, after the last kill: the turns of all rounds must have survived every later one.
  expectWhole(home.path(), finished);
}

TEST(KillTest, LosesNoFinishedTurn) {
  // Eight threads with 25 kills each make 200, each thread in its own folder. They are joined when
  // the vector goes, before the test ends.
  std::vector<std::jthread> threads;
  for (unsigned seed = 0; seed < 8; ++seed) threads.emplace_back(killAgainAndAgain, 25, seed);
}

}  // namespace
}  // namespace tarv::sessions
