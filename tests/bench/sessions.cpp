// What a long session costs: appending to it, opening it, showing its end.
//   tools/build release bench_sessions && build/release/tests/bench/bench_sessions
#include "native/std.h"

#include <fmt/core.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <vector>

#include "engine/base/files/test_folder.h"
#include "engine/sessions/history.h"
#include "engine/sessions/session.h"

using namespace tarv;
using namespace tarv::sessions;

namespace {

// Runs work once and gives the wall time in fractional milliseconds. The clock is steady, so a
// change of the system time can't bend a result. Callers hand results out through captured
// references; whatever work itself destroys before it returns is part of the time.
template <class Work>
double milliseconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Takes a copy because nth_element reorders what it is given. With an even count it gives the
// upper of the two middle values: of 2000 times the one at index 1000, of 21 the one at index 10.
// There must be at least one value.
double median(std::vector<double> times) {
  std::ranges::nth_element(times, times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2));
  return times[times.size() / 2];
}

// Reads the second number of statm, the resident pages, and counts each as 4096 bytes: 2560 pages
// are 10 MiB. If the file can't be read, the result is 0.
double residentMiB() {
  long pages = 0;
  long resident = 0;
  std::ifstream("/proc/self/statm") >> pages >> resident;
  return static_cast<double>(resident) * 4096 / 1048576;
}

// A turn as coding sessions have them: nine tool calls whose results are a page or less. About 40 events.
AnsweredTurn codingTurn(int number) {
  AnsweredTurn turn{.user = {.text = fmt::format("Please change part {}.", number)},
                    .assistant = std::string(900, 'a')};
  for (int step = 0; step < 9; ++step) {
    ToolCall call{.id = fmt::format("call-{}-{}", number, step),
                  .name = "read_file",
                  .arguments = R"({"path":"src/main.cpp"})"};
    // The first line differs in every result of a session: turn 2, step 3 gives 21, and no other
    // pair gives the same number.
    std::string output = fmt::format("{}\n", number * 9 + step) + std::string(1500, 'x');
    ToolResult result{.callId = call.id, .toolName = call.name, .output = std::move(output)};
    turn.turn.steps.push_back({.assistant = "I look at the file.", .calls = {call}, .results = {result}});
    turn.turn.modelCalls.push_back(
        {.atMs = 1, .provider = "gateway", .model = "m", .afterSteps = static_cast<std::uint64_t>(step)});
  }
  return turn;
}

void openLongSession(const std::shared_ptr<SessionStore>& store) {
  std::string id;
  std::uint64_t events = 0;
  {
    // This scope ends the writing session before anything is measured; only its id is kept, and
    // the rounds below open it again from the store.
    auto session = Session::create(store, {.workspace = "/srv"}, {});
    id = (*session)->id();
    for (int turn = 0; events < 10'000; ++turn) {
      (void)(*session)->commitTurn(codingTurn(turn));
      // Events are reckoned at 40 a turn, not counted, so the loop commits 250 turns, and the
      // number printed below is this sum.
      events += 40;
    }
  }
  std::vector<double> opened, loaded, shown;
  double before = residentMiB();
  double afterPage = 0;
  for (int round = 0; round < 21; ++round) {
    std::unique_ptr<Session> session;
    // The session is declared outside the timed work and lives to the end of the round, so closing
    // it counts neither as opening nor as showing.
    opened.push_back(milliseconds([&] { session = std::move(Session::open(store, id, {}).value()); }));
    shown.push_back(milliseconds([&] { (void)readHistoryPage(session->source().value(), 10).value(); }));
    // Only the first round tells what a page adds, since later rounds can reuse memory the process
    // already holds. The session is still open here.
    if (round == 0) afterPage = residentMiB();
  }
  for (int round = 0; round < 21; ++round) {
    auto session = std::move(Session::open(store, id, {}).value());
    // The loaded result is a temporary that dies inside the lambda, so freeing it is part of the
    // time.
    loaded.push_back(milliseconds([&] { (void)session->load().value(); }));
  }
  fmt::print("session of {} events\n", events);
  fmt::print("  open                 {:.2f} ms\n", median(opened));
  fmt::print("  show the last 10     {:.2f} ms, {:.1f} MiB more\n", median(shown), afterPage - before);
  // Memory is read here after all rounds, with their sessions closed: it is what the process still
  // holds beyond the start, the first loop's share included.
  fmt::print("  load all of it       {:.2f} ms, {:.1f} MiB more\n", median(loaded), residentMiB() - before);
}

void appendEvents(const std::shared_ptr<SessionStore>& store) {
  auto journal = std::move(SessionJournal::create(store, {.workspace = "/srv"}).value());
  (void)journal->commit({TurnStarted{}});
  std::vector<double> early, late;
  // Each event carries the same 511 bytes, so a difference between early and late doesn't come
  // from the data.
  const std::string data = R"({"text":")" + std::string(500, 'x') + "\"}";
  for (int event = 0; event < 102'000; ++event) {
    double taken = milliseconds([&] { (void)journal->commit({Item{.type = "steering", .data = data}}); });
    // Both samples hold 2000 appends: events 10 to 2009 and 100,000 to 101,999. The first ten are
    // left out, and those between only make the journal long.
    if (event >= 10 && event < 2010) early.push_back(taken);
    if (event >= 100'000) late.push_back(taken);
  }
  // Turns milliseconds into a mean in microseconds. It stands beside the median because a few slow
  // commits raise the mean and hardly move the median.
  auto mean = [](const std::vector<double>& times) {
    double sum = 0;
    for (double time : times) sum += time;
    return 1000 * sum / static_cast<double>(times.size());
  };
  fmt::print("append an event\n");
  fmt::print("  from the 10th on       {:.1f} us (median {:.1f})\n", mean(early), 1000 * median(early));
  fmt::print("  from the 100,000th on  {:.1f} us (median {:.1f})\n", mean(late), 1000 * median(late));
}

// A step of ten calls: written at once when all have ended, or with each result as it comes.
void saveResults(const std::shared_ptr<SessionStore>& store, bool each) {
  auto session = std::move(Session::create(store, {.workspace = "/srv"}, {}).value());
  std::vector<double> times;
  for (int round = 0; round < 300; ++round) {
    RecoveryCheckpoint turn{.user = {.text = "Read them."}};
    // A reference into turn, so filling step.results later changes what saveStep(turn) is given.
    // It stays valid because no second step is added.
    ModelStep& step = turn.turn.steps.emplace_back();
    std::vector<ToolResult> results;
    for (int call = 0; call < 10; ++call) {
      std::string id = fmt::format("call-{}-{}", round, call);
      step.calls.push_back({.id = id, .name = "read_file", .arguments = R"({"path":"src/main.cpp"})"});
      results.push_back({.callId = id, .toolName = "read_file", .output = id + std::string(1500, 'x')});
    }
    times.push_back(milliseconds([&] {
      (void)session->saveStep(turn);
      // Without each this loop does nothing, and the second saveStep brings all ten results. With
      // it nine are saved one by one, and the tenth arrives only with that saveStep.
      for (int call = 0; each && call < 9; ++call) (void)session->saveToolResult(results[call]);
      step.results = results;
      (void)session->saveStep(turn);
    }));
    (void)session->commitTurn(AnsweredTurn{.user = turn.user, .assistant = "Done.", .turn = turn.turn});
  }
  // A time covers ten results, so milliseconds times 1000 and divided by 10 give microseconds for
  // one: 0.5 ms is 50 us.
  fmt::print("ten results, {}  {:.0f} us each\n", each ? "each at once" : "together    ",
             100 * median(times));
}

}  // namespace

int main() {
  // Declared before the store, so that the folder is removed only after main has let go of the
  // store.
  TestFolder home;
  auto store = std::make_shared<SessionStore>(home.path());
  appendEvents(store);
  saveResults(store, false);
  saveResults(store, true);
  openLongSession(store);
}
