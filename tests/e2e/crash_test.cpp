/*
 * Stops a running tarv at a chosen moment, resumes its session, and checks that the next request
 * to the model still holds what was reached before. Tarv runs as a child process against a
 * scripted model. Each test waits for a sign from outside, such as a file made by a tool call or a
 * request that has arrived, before it sends the signal; without that wait the signal could hit an
 * earlier moment than the one meant.
 */
#include <gmock/gmock.h>

#include "engine/base/system/clock.h"
#include "engine/conversation/prompt_tags.h"
#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {
namespace {

using testing::HasSubstr;

// Waits after the signal, so that the old process is gone before anyone resumes its session. Its
// status doesn't matter.
void kill(const process::Child& run, const char* signal) {
  shell({"kill $1 $0", std::to_string(run.pid()), signal});
  (void)run.wait();
}

// The star matches any session's folder, so several logs would come out joined; the caller here
// has run one session.
std::string sessionLog(const Tarv& tarv) {
  return shell({"cat $0/.tarv/sessions/v2/*/log.jsonl", tarv.home.path()});
}

TEST(Crash, KeepsTheResultsThatWereReached) {
  for (const char* signal : {"-9", "-INT"}) {
    // At the signal the first call is done, the second is sleeping, and the third hasn't had its
    // turn.
    ScriptedModel model({call("read_file", R"({"path":"a.txt"})")
                             .call("shell", R"({"action":"run","command":"touch runs; sleep 60"})")
                             .call("read_file", R"({"path":"a.txt"})"),
                         say("Done.")});
    Tarv tarv;
    tarv.useModel(model);
    tarv.workspace.write("a.txt", "text of a");
    const process::Child run = tarv.start({"ask", "--full-access", "go"});
    ASSERT_TRUE(within(10'000, [&] { return tarv.workspace.read("runs") != "(none)"; }));
    kill(run, signal);
    EXPECT_EQ(tarv.run({"ask", "--resume", "last", "and?"}).output, "Done.\n");
    auto results = model.request(1).toolResults();
    // The third result is left open; two are required because the next lines index them.
    ASSERT_GE(results.size(), 2u);
    EXPECT_THAT(results[0], HasSubstr("text of a"));
    // After -9 tarv had no chance to write anything, so the resume has to add the note itself. The
    // std::string makes this a comparison of text and not of pointers.
    EXPECT_THAT(results[1], HasSubstr(signal == std::string("-9") ? resumeNote::partlyRun : "stopped"));
  }
}

TEST(Crash, KeepsTheAnswerThatARetryWouldReplace) {
  const std::string half = "The first half of the answer is what the user has read already. ";
  // The first answer breaks off after its text, the retry hangs, and the third is for the resumed
  // run. The second request thus shows that the retry is under way.
  ScriptedModel model({say(half + half + half + half + half).pause(std::chrono::milliseconds(200)).cut(),
                       say("Never read.").hang(), say("Again.")});
  Tarv tarv;
  tarv.useModel(model);
  const process::Child run = tarv.start({"ask", "go"});
  ASSERT_TRUE(within(10'000, [&] { return model.requests().size() == 2; }));
  kill(run, "-9");
  const std::string log = sessionLog(tarv);
  // The partial answer must be logged before the retry is. Were it missing, find would give npos,
  // which is not less than any position, and the check would fail.
  EXPECT_LT(log.find(R"("type":"model_call")"), log.find(R"("type":"recovery")"));
  EXPECT_THAT(log, HasSubstr(R"("data":{"try":2,"cause":"Connection lost"})"));
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "and?"}).output, "Again.\n");
  EXPECT_THAT(model.request(2).body, HasSubstr(half));
}

TEST(Crash, BeforeACancelIsKeptLosesNothing) {
  ScriptedModel model({call("shell", R"({"action":"run","command":"touch runs; sleep 60"})"), say("Done.")});
  Tarv tarv;
  tarv.useModel(model);
  tarv.environment["TARV_TEST_CANCEL_END_HELD"] = tarv.home.path("held");
  tarv.environment["TARV_TEST_CANCEL_END_RELEASE"] = tarv.home.path("release");
  const process::Child run = tarv.start({"ask", "--full-access", "go"});
  ASSERT_TRUE(within(10'000, [&] { return tarv.workspace.read("runs") != "(none)"; }));
  // Sent without kill(), which would wait for an exit: the run is held at the end of its cancel,
  // and nobody creates the release file.
  shell({"kill -INT $0", std::to_string(run.pid())});
  ASSERT_TRUE(within(10'000, [&] { return tarv.home.read("held") == "cancel_end_held"; }));
  kill(run, "-9");
  EXPECT_EQ(tarv.run({"ask", "--resume", "last", "and?"}).output, "Done.\n");
  EXPECT_EQ(model.request(1).toolResults().size(), 1u);
}

// Whatever the model has read stands in the resumed conversation, and every call there has its result.
TEST(Crash, AtAnyMomentLeavesASessionThatGoesOn) {
  // The delays are 0, 331, 262, 193, 124, 55, 386 and 317 ms, so the signals fall at scattered
  // moments. Even rounds use -9, odd ones -INT.
  for (int round = 0; round < 8; ++round) {
    ScriptedModel model({});
    std::atomic<bool> resumed = false;
    // Until the resume each answer asks for three more calls, so the run doesn't end by itself
    // before the signal.
    model.otherwise([&](const ModelRequest&) -> ModelAnswer {
      if (resumed) return say("Done.");
      return say("I read. ")
          .call("read_file", R"({"path":"a.txt"})")
          .call("read_file", R"({"path":"b.txt"})")
          .call("shell", R"({"action":"run","command":"echo c"})");
    });
    Tarv tarv;
    tarv.useModel(model);
    tarv.workspace.write("a.txt", "text of a");
    tarv.workspace.write("b.txt", "text of b");
    const process::Child run = tarv.start({"ask", "--full-access", "go"});
    ASSERT_TRUE(within(10'000, [&] { return !model.requests().empty(); }));
    clock::sleepMs(round * 331 % 400);
    kill(run, round % 2 ? "-INT" : "-9");
    // Set after kill() has waited, so the old run can't get "Done." any more.
    resumed = true;
    // The count is also the index of the request that the resume will send; the one before it is
    // the last that the old run sent.
    const std::size_t last = model.requests().size();
    const auto read = model.request(last - 1).toolResults();
    const Ended again = tarv.run({"ask", "--resume", "last", "and?"});
    ASSERT_EQ(again.output, "Done.\n") << again.errors << sessionLog(tarv);
    const auto known = model.request(last).toolResults();
    ASSERT_GE(known.size(), read.size());
    // The old results must come first, unchanged and in order. More may follow, from calls that
    // were reached later.
    EXPECT_TRUE(std::ranges::equal(read, std::span(known).first(read.size())));
    const std::string& body = model.request(last).body;
    std::size_t calls = 0;
    for (std::size_t at = 0; (at = body.find(R"("type":"function_call",)", at)) != body.npos; ++at) ++calls;
    // A call without a result, or a result without its call, would make the two counts differ.
    EXPECT_EQ(calls, known.size());
  }
}

}  // namespace
}  // namespace tarv::test::e2e
