/*
 * Drives questions from both ends: the test thread waits in `ask` while a second thread plays the
 * client, reads the written request and settles it by its id. Reading `lines` also empties it, so
 * a later look shows just what was written since. Forms and addresses share this path, but an
 * accepted address stays open until the server completes it or its tool call ends.
 */
#include "engine/acp/elicitation.h"

#include <gtest/gtest.h>

#include "engine/acp/testing.h"
#include "engine/sessions/testing.h"

namespace tarv {
namespace {

using Mode = Elicitation::Mode;

struct ElicitationTest : sessions::StoreTest {
  void SetUp() override {
    server.client.formElicitation = server.client.urlElicitation = true;
    server.session = std::make_unique<AcpSession>();
    server.session->store = *sessions::Session::create(store_, {.workspace = "/work"}, {});
  }

  // `answer`: the client's result.
  Result<std::string> ask(const Elicitation& question, std::string_view answer,
                          const std::function<void()>& meanwhile = {}) {
    // The thread is joined when this returns, so a test can read `asked` without a lock. It spins
    // until a line is written: a question that is refused before it is sent would hang here, which
    // is why such cases call `elicitations.ask` directly.
    std::jthread client([&] {
      while ((asked = lines.lines()).empty()) std::this_thread::yield();
      // Runs when the request is out but not yet answered, so `ask` is still waiting at that
      // moment.
      if (meanwhile) meanwhile();
      server.requests.settle(*json::parse(asked)->find("id")->integer(), *json::parse(answer));
    });
    return elicitations.ask(question, {});
  }

  acp::test::ClientLines lines;
  AcpServer server{lines, {}};
  Elicitations elicitations{server};
  std::string asked;
  const Elicitation form{
      .server = "files",
      .toolCallId = "c1",
      .message = "Where?",
      .params = *json::parse(
          R"({"requestedSchema":{"$schema":"x","properties":{"a":{"type":"string","enumNames":["A"]}}}})")};
  const Elicitation address{.mode = Mode::url,
                            .server = "files",
                            .toolCallId = "c1",
                            .url = "https://a.b/c",
                            .host = "a.b",
                            .id = "7"};
};

TEST_F(ElicitationTest, FormsAreShownByTheClient) {
  // `_meta` does not come through; just the action and the content do.
  EXPECT_EQ(ask(form, R"({"action":"accept","content":{"a":"x"},"_meta":{}})"),
            R"({"action":"accept","content":{"a":"x"}})");
  // The schema goes out without `$schema` and `enumNames`.
  EXPECT_TRUE(asked.contains(
      R"("toolCallId":"c1","mode":"form","message":"tarv received a form request from MCP server files. Where?",)"
      R"("requestedSchema":{"properties":{"a":{"type":"string"}}}})"))
      << asked;
  EXPECT_EQ(ask(form, R"({"action":"decline"})"), R"({"action":"decline"})");
  // An accepted form needs content, while a declined one passes without it.
  EXPECT_EQ(ask(form, R"({"action":"accept"})").error(), Error::McpInputRequired);
  server.client.formElicitation = false;
  EXPECT_EQ(elicitations.ask(form, {}).error(), Error::McpInputRequired);
}

TEST_F(ElicitationTest, AddressesAreClosedWhenTheServerIsDone) {
  const std::string complete =
      R"({"jsonrpc":"2.0","method":"elicitation/complete","params":{"elicitationId":"tarv-)";
  EXPECT_EQ(ask(address, R"({"action":"accept"})"), R"({"action":"accept"})");
  EXPECT_EQ(elicitations.ask(address, {}).error(), Error::McpInputRequired) << "it is open already";
  elicitations.complete("files", "7");
  // The client is told "tarv-1", not the server's own "7": `complete` takes the server's name and
  // id and finds the one that was sent.
  EXPECT_EQ(lines.lines(), complete + "1\"}}\n");
  // Done before the user has answered.
  EXPECT_TRUE(ask(address, R"({"action":"accept"})", [&] { elicitations.complete("files", "7"); }));
  // An early completion neither loses the answer nor keeps the address open, as the next question
  // for it succeeds.
  EXPECT_TRUE(lines.lines().starts_with(complete));
  EXPECT_TRUE(ask(address, R"({"action":"accept"})"));
  // Ending the call forgets its addresses, so the completion that follows finds nothing to close
  // and writes no line.
  elicitations.endCall("c1");
  elicitations.complete("files", "7");
  EXPECT_EQ(lines.lines(), "");
}

TEST_F(ElicitationTest, WaitOnlyAsLongAsTheToolMay) {
  // Nobody answers here. Once the millisecond is over the wait ends as Cancelled, and the client
  // is told to drop its request.
  const CallControl control{.deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(1)};
  EXPECT_EQ(elicitations.ask(form, control).error(), Error::Cancelled);
  EXPECT_TRUE(lines.lines().contains("$/cancel_request"));
}

}  // namespace
}  // namespace tarv
