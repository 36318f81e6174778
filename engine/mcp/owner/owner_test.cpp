// Several sessions, one process of each shared server.
#include "engine/mcp/owner/owner.h"

#include <gmock/gmock.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/system/clock.h"
#include "engine/mcp/client/connection.h"
#include "engine/mcp/owner/endpoint.h"
#include "engine/mcp/owner/shared_channel.h"
#include "native/folders.h"
#include "native/local_socket.h"

namespace tarv::mcp_owner {
namespace {

using testing::HasSubstr;
using testing::Not;

// Runs a real owner on a thread of the test, with a fresh home folder for each test. Sessions
// reach it through its socket, as separate processes would.
class SharedServers : public testing::Test {
 protected:
  SharedServers() {
    // The owner's thread already runs when this body begins. Waits for its socket for up to 5 s,
    // 500 times 10 ms.
    for (int i = 0; i < 500 && !fs::exists(fs::here, endpointIn(home.path()).socketPath); ++i)
      clock::sleepMs(10);
  }

  struct Session {
    // A cancel source serves as a signal here: cancelled means that the server reported a change
    // of its tools.
    Session() : connection("{}", {.toolsChanged = [this] { changed.cancel(); }, .addressDone = {}}) {}
    // Puts all three kinds of ending into one text, so that tests can tell them apart: "problem: "
    // when the call broke down, "error: " when the server refused it, otherwise the result as
    // JSON.
    std::string call(std::string_view tool, const mcp::CallWatch& watch = {},
                     const CancelToken& cancel = {}) {
      const auto end = connection.callTool({.name = tool, .arguments = "{}"}, {}, watch, cancel);
      if (!end) return "problem: " + end.error().reason;
      return *end ? json::toText(**end) : "error: " + end->error().message;
    }
    CancelSource changed;  // the list of tools
    mcp::Connection connection;
  };

  // The manner is one of the arguments and so part of the key: sessions with the same manner share
  // a process, others get their own.
  std::unique_ptr<Session> open(const std::string& manner = "older") {
    const std::string own = native::ownExecutable();
    const mcp::Command command{.arguments = {own.substr(0, own.rfind('/')) + "/scripted-mcp-server", manner},
                               .environment = {{"MARK", "1"}},
                               .folder = home.path()};
    auto session = std::make_unique<Session>();
    const auto problem = session->connection.open(
        [&](mcp::Inbox& inbox) { return SharedChannel::open(command, home.path(), inbox); }, false, 20'000,
        {});
    EXPECT_FALSE(problem) << problem->reason;
    return session;
  }

  // The order matters: the thread is declared last and so joined first, while the folder and the
  // status it uses still exist. The join ends because the tests' sessions are gone by then and the
  // owner stops by itself.
  TestFolder home;
  std::atomic<int> status = -1;
  std::jthread owner{[this] { status = run(home.path()); }};
};

TEST_F(SharedServers, RunOnceForAllSessions) {
  auto first = open(), second = open();
  EXPECT_EQ(first->connection.instructions(), "Be kind.");
  EXPECT_THAT(first->call("environment"), HasSubstr("MARK"));
  EXPECT_EQ(second->connection.listTools({}, {})->tools.size(), 9u);
  // The first session changes the server's list; the second then sees ten tools instead of nine,
  // which it could not with a process of its own.
  EXPECT_THAT(first->call("grow"), HasSubstr("grown"));
  EXPECT_TRUE(second->changed.token().waitFor(20'000));  // it is the same process
  EXPECT_EQ(second->connection.listTools({}, {})->tools.size(), 10u);
  EXPECT_THAT(second->call("nothing"), HasSubstr("error: Unknown tool"));

  auto other = open("modern");
  EXPECT_EQ(other->connection.listTools({}, {})->tools.size(), 9u);

  // Returns at once, because the lock is taken, and leaves the first owner's socket alone.
  EXPECT_EQ(run(home.path()), 0);  // a second owner has nothing to do
  // The server has to outlive the session that started it as long as another one uses it.
  first.reset();
  EXPECT_THAT(second->call("echo"), HasSubstr("{}"));
  second.reset();
  other.reset();
  // Joined before the status is read, which run has set by then.
  owner.join();  // by itself, soon after the last session
  EXPECT_EQ(status, 0);
  EXPECT_FALSE(fs::exists(fs::here, endpointIn(home.path()).socketPath));
}

TEST_F(SharedServers, QuestionsAndProgressReachTheSessionThatCalls) {
  // The other session shares the server but has no call running, so the question has only one
  // place to go.
  const auto session = open(), other = open();
  mcp::CallWatch watch;
  watch.ask = [](const json::Value& params, const CancelToken&) -> Result<std::string> {
    EXPECT_EQ(json::textMember(params, "message"), "Which name?");
    return R"({"action":"accept","content":{"name":"Ann"}})";
  };
  // The quotes are escaped because the tool's answer is JSON inside a JSON string.
  EXPECT_THAT(session->call("ask", watch), HasSubstr(R"(\"name\":\"Ann\")"));
  CancelSource cancel;
  std::string last;
  // Cancels at the first step, which shows both that progress arrives during the call and that a
  // cancel ends it.
  watch.progress = [&](const mcp::Progress& progress) {
    last = progress.message;
    cancel.cancel();
  };
  (void)session->call("sleep", watch, cancel.token());
  EXPECT_THAT(last, HasSubstr("step"));
}

// A server doesn't say which of its calls asks. It reads the other call only after its question.
TEST_F(SharedServers, AQuestionGoesToNobodyWhenSeveralSessionsCall) {
  const auto busy = open(), asking = open(), other = open();
  mcp::CallWatch watch;
  watch.ask = [](const json::Value&, const CancelToken&) -> Result<std::string> {
    ADD_FAILURE() << "asked";
    return fail(Error::Cancelled);
  };
  // Declared before the threads, which are joined first and use both until then.
  CancelSource begun, cancel;
  std::jthread sleeper([&] {
    mcp::CallWatch steps;
    steps.progress = [&](const mcp::Progress&) { begun.cancel(); };
    (void)busy->connection.callTool({.name = "sleep", .arguments = R"({"count":60})"}, {}, steps, {});
  });
  // Without this the question could come while only one session calls, and would rightly be passed
  // on.
  ASSERT_TRUE(begun.token().waitFor(20'000));
  // Half a second gives the asking call a head start; if that ends sooner, the cancel below cuts
  // the delay short.
  std::jthread second([&] {
    (void)cancel.token().waitFor(500);
    (void)other->call("echo", watch, cancel.token());
  });
  // With two sessions calling, the question is passed to neither, and the tool reports a cancel.
  EXPECT_THAT(asking->call("ask", watch), HasSubstr("cancel"));
  cancel.cancel();
}

// Two manners mean two processes. When one dies, its running call ends as a problem, the next call
// works again, and the other process is untouched.
TEST_F(SharedServers, AServerThatDiesTakesOnlyItsCallsAlong) {
  const auto session = open(), other = open("modern");
  EXPECT_THAT(session->call("die"), HasSubstr("problem: "));
  EXPECT_THAT(session->call("echo"), HasSubstr("{}"));  // started again
  EXPECT_THAT(other->call("echo"), HasSubstr("{}"));
}

}  // namespace
}  // namespace tarv::mcp_owner
