/*
 * Runs a host inside the test and talks to it as a command would: it is admitted, connects to the
 * path in its pass, sends a request with the token and reads until the host ends the connection.
 * The cases cover an answered call, refusals, a command that hangs up, a host that closes amid a
 * call, and too many connections. The last case needs no socket and checks how a reply's first
 * line is read.
 */
#include <gmock/gmock.h>

#include "engine/mcp/call_socket/host.h"
#include "native/local_socket.h"
#include "native/net.h"

namespace tarv::mcp_call {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// All that a command gets for what it sends.
std::string ask(const env::Map& pass, const std::string& text) {
  // The socket stays open until the answer has been read, since the host takes a hang-up for a
  // cancel. The loop ends when the host shuts the connection down; a receive that fails ends it
  // too.
  const auto socket = native::connectToPath(pass.at("TARV_MCP_CALL_SOCKET"));
  if (!socket || !native::sendAll(*socket, text)) return "(no connection)";
  std::string answer;
  std::array<char, 4096> buffer;
  while (const auto got = native::receive(*socket, buffer).value_or(0)) answer.append(buffer.data(), got);
  return answer;
}

TEST(McpCallSocket, ServesTheCommandsThatWereAdmitted) {
  Host host([](const Request& request, const CancelToken&) {
    return Reply{.status = Status::ok, .text = request.subject + request.arguments};
  });
  auto pass = host.admit();
  ASSERT_TRUE(pass);
  const env::Map variables = pass->variables();
  Request request{
      .token = variables.at("TARV_MCP_CALL_TOKEN"), .subject = "mcp_a", .arguments = "{\n\"b\":\n1}"};
  // The arguments go out over three lines and come back as one, since the host parses them and
  // writes them anew: 5 characters of subject and 7 of arguments make the 12 bytes.
  EXPECT_EQ(ask(variables, writeRequest(request)),
            "{\"v\":1,\"status\":\"ok\",\"bytes\":12}\nmcp_a{\"b\":1}");

  EXPECT_THAT(ask(variables, "{}\n"), HasSubstr(R"("reason":"malformed")"));
  EXPECT_THAT(ask(variables, "{\"v\":2}\n"), HasSubstr(R"("reason":"unsupported_version")"));
  pass.reset();  // the command has ended, but something that it left behind has not
  EXPECT_THAT(ask(variables, writeRequest(request)), HasSubstr(R"("reason":"unauthorized")"));
}

TEST(McpCallSocket, ACommandThatHangsUpCancelsItsCall) {
  std::atomic<bool> cancelled = false;
  CancelSource asked;
  // Declared after the flag and the source that its answer uses, so that it is destroyed, and its
  // threads joined, before them.
  Host host([&](const Request&, const CancelToken& gone) {
    asked.cancel();
    cancelled = gone.waitFor(20'000);
    return Reply{};
  });
  const auto pass = host.admit();
  auto socket = native::connectToPath(pass->variables().at("TARV_MCP_CALL_SOCKET"));
  const Request request{.token = pass->variables().at("TARV_MCP_CALL_TOKEN"), .subject = "mcp_a"};
  ASSERT_TRUE(native::sendAll(*socket, writeRequest(request)));
  // The answer has to be running before the socket closes, so that the hang-up meets a call in
  // progress.
  ASSERT_TRUE(asked.token().waitFor(20'000));
  socket->close();
  for (int i = 0; i < 2000 && !cancelled; ++i) (void)CancelToken().waitFor(10);
  EXPECT_TRUE(cancelled);
}

TEST(McpCallSocket, EndsWhileRequestsComeIn) {
  for (int i = 0; i < 30; ++i) {
    Host host([](const Request&, const CancelToken& gone) {
      (void)gone.waitFor(20'000);
      return Reply{};
    });
    const auto pass = host.admit();
    const auto socket = native::connectToPath(pass->variables().at("TARV_MCP_CALL_SOCKET"));
    const Request request{.token = pass->variables().at("TARV_MCP_CALL_TOKEN"), .subject = "mcp_a"};
    ASSERT_TRUE(socket && native::sendAll(*socket, writeRequest(request)));
    // The answer would wait 20 seconds; each round is short only because close cancels it.
    host.close();
  }
}

TEST(McpCallSocket, RefusesMoreCallsThanItTakes) {
  Host host([](const Request&, const CancelToken&) { return Reply{}; });
  const auto pass = host.admit();
  std::vector<native::Handle> idle;
  // These send nothing, so each keeps its place while the host waits for a request. The 64 repeats
  // mostVisits in host.cpp and has to change with it.
  for (int i = 0; i < 64; ++i)
    idle.push_back(*native::connectToPath(pass->variables().at("TARV_MCP_CALL_SOCKET")));
  EXPECT_THAT(ask(pass->variables(), ""), HasSubstr(R"("reason":"busy")"));
}

TEST(McpCallSocket, AReplysFirstLineIsCheckedWhole) {
  EXPECT_EQ(readReplyHead(R"({"v":1,"status":"refused","bytes":3,"reason":"busy"})")->reply.reason,
            Reason::busy);
  EXPECT_EQ(readReplyHead(R"({"v":2})").error(), Error::UnsupportedReply);
  // 16842753 is one more than mostReplyBytes, which is 16777216 + 65536.
  for (const char* bad :
       {"", "[]", R"({"v":1.0,"status":"ok","bytes":1})", R"({"v":1,"status":"OK","bytes":1})",
        R"({"v":1,"status":"ok","bytes":-1})", R"({"v":1,"status":"ok","bytes":16842753})",
        R"({"v":1,"status":"ok","bytes":1,"reason":"x"})"})
    EXPECT_EQ(readReplyHead(bad).error(), Error::MalformedReply) << bad;
}

}  // namespace
}  // namespace tarv::mcp_call
