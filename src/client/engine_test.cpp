/*
 * Tests the client end of the engine protocol at three depths: an EngineClient fed by hand, a
 * shell script that runs as a child process, and the start-up parameters. The first test passes in
 * its own line writer and event sink, so it needs no process and each step is immediate. The child
 * tests get their events through a callback that fills a list under a mutex, and take them out in
 * order of arrival.
 */
#include "src/client/child.h"

#include <gmock/gmock.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"
#include "native/folders.h"
#include "src/client/initialize.h"
#include "src/store/db.h"

namespace tarv {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Turns success and failure into plain text, so that one list can hold both in the order they
// came.
std::string outcome(const EngineClient::Reply& reply) {
  return reply ? json::toText(*reply) : "error: " + reply.error().text;
}

TEST(EngineClient, FindsWhoeverWaitsForAReply) {
  std::vector<std::string> lines, replies;
  std::vector<EngineEvent> events;
  bool open = true;
  auto engine = std::make_unique<EngineClient>(
      [&](std::string line) {
        lines.push_back(std::move(line));
        // The client takes this answer as whether the line went out; `open` lets the test break
        // the connection later.
        return open;
      },
      [&](EngineEvent event) { events.push_back(std::move(event)); });
  const auto ask = [&] {
    engine->send_request("m", json::Object{},
                         [&](EngineClient::Reply reply) { replies.push_back(outcome(reply)); });
  };
  // These requests get the ids 1 to 5. Number 5 is left without a reply until the engine ends.
  for (int i = 0; i < 5; i++) ask();
  EXPECT_EQ(lines.front(), R"({"jsonrpc":"2.0","id":1,"method":"m","params":{}})");

  // Replies may come in another order than the requests. An `error` of null counts as none, so
  // this one succeeds with 5.
  engine->receive(R"({"jsonrpc":"2.0","id":3,"error":null,"result":5})");
  // An error without a message gets a general one, while the empty message of the next line stays
  // empty.
  engine->receive(R"({"id":1,"error":{"code":1}})");
  engine->receive(R"({"id":2,"error":{"message":""}})");
  engine->receive("{\"id\":4,\"error\":{\"message\":\"no \xff\"}}");  // not UTF-8: still its reply
  // None of these names a waiting request: a string, a negative number, a fraction, an unknown id,
  // and texts that are no JSON object. Request 5 must still wait afterwards.
  for (const char* ignored :
       {R"({"id":"5"})", R"({"id":-5})", R"({"id":5.5})", R"({"id":99})", "", "{", "[5]"})
    engine->receive(ignored);
  EXPECT_THAT(replies, ElementsAre("5", "error: Request failed", "error: ", "error: no \uFFFD"));

  // A `method` marks a message that the engine began: with an id it is a request, with a null id a
  // notification.
  engine->receive(R"({"id":7,"method":"ask","params":{"a":1}})");
  engine->receive(R"({"id":null,"method":"tell"})");
  ASSERT_EQ(events.size(), 2U);
  EXPECT_EQ(events[0].kind, EngineEvent::Kind::request);
  EXPECT_EQ(json::toText(events[0].id) + json::toText(events[0].params), R"(7{"a":1})");
  EXPECT_EQ(events[1].kind, EngineEvent::Kind::notification);

  replies.clear();
  open = false;
  ask();
  EXPECT_THAT(replies, ElementsAre("error: Engine disconnected before the request was sent."));
  // Request 5 is still waiting here, so the end of the engine must answer it with the same text as
  // the event.
  engine->ended("oops");
  EXPECT_EQ(events.back().text, "oops");
  EXPECT_THAT(replies, testing::Contains("error: oops"));
  ask();
  EXPECT_EQ(replies.back(), "error: Engine disconnected before the request was sent.");
}

// A program that plays the engine.
class EngineChild : public testing::Test {
 protected:
  Engine start(const std::string& script) {
    folder_.write("engine", "#!/bin/sh\n" + script, 0700);
    auto engine = spawn_engine_child({.arguments = {folder_.path("engine")}}, [this](EngineEvent event) {
      // The lock and the signal let events arrive on another thread than the one that waits in
      // next_event.
      const std::lock_guard lock(mutex_);
      events_.push_back(std::move(event));
      changed_.notify_all();
    });
    EXPECT_TRUE(engine) << engine.error();
    return engine.value_or(nullptr);
  }
  // After 60 seconds without an event, `at` throws, so the test fails instead of hanging.
  EngineEvent next_event() {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(60), [&] { return !events_.empty(); });
    EngineEvent event = events_.at(0);
    events_.erase(events_.begin());
    return event;
  }
  // Runs while the members below still exist, which the callback of a living child writes to.
  void TearDown() override { shutdown_engines(); }

  TestFolder folder_;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<EngineEvent> events_;
};

TEST_F(EngineChild, TalksAndTellsHowItEnded) {
  // `read` holds the script until cancel_session sends a line. `$1` is the first argument that the
  // child was given, expected to be "acp".
  const Engine engine = start(R"(read line; echo "$line" >&2; echo '{"method":"told","params":"'$1'"}'
echo "last words" >&2; echo >&2; exit 3)");
  engine->cancel_session("s");
  EXPECT_EQ(json::toText(next_event().params), "\"acp\"");
  const EngineEvent end = next_event();
  EXPECT_EQ(end.kind, EngineEvent::Kind::exited);
  // Standard error held the echoed request, then these words, then an empty line: the last line
  // with text is what counts.
  EXPECT_EQ(end.text, "last words");
}

TEST_F(EngineChild, EndsWithItsLastOwnerThoughItWontListen) {
  const std::string mark = folder_.path("alive");
  Engine engine =
      start("trap '' TERM; echo $$ >" + mark + "; echo '{\"method\":\"up\"}'; while :; do sleep 1; done");
  // The script writes its process id before it reports, so after this event the file can be read.
  next_event();
  const int pid = std::stoi(folder_.read("alive"));
  engine = nullptr;
  shutdown_engines();
  EXPECT_TRUE(native::sessionIsEmpty(pid));
}

TEST(EngineStart, NamesOnlyToolsThatAreThere) {
  const TestFolder folder;
  home::setOverride(folder.path());
  const std::string told = json::toText(initialize_params("/work"));
  for (const std::string tool : {"team_ask", "crew_delegate", "tides", "attention"}) {
    // Each tool must be in the brief and in the catalogue, or in neither.
    EXPECT_EQ(told.contains("`" + tool + "`"), told.contains("\"name\":\"" + tool + "\"")) << tool;
  }
  EXPECT_THAT(told, Not(HasSubstr("telegram-send")));
  // Closed while the override and the test folder are still in place.
  db::close();
  home::setOverride("");
}

TEST(EngineStart, SaysWhyItFailed) {
  const auto engine = spawn_engine_child({.arguments = {"/nowhere/tarv"}}, [](const EngineEvent&) {});
  ASSERT_FALSE(engine);
  EXPECT_THAT(engine.error(), testing::StartsWith("Couldn't start a session: "));
}

}  // namespace
}  // namespace tarv
