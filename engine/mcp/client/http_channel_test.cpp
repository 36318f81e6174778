/*
 * Runs the HTTP channel, by way of McpManager, against a small server in the same process, reached
 * over loopback. A test sets the server's flags, calls the tool `go` once or more through
 * `callOnce`, and judges by the text that comes back and by the server's counts. On the server's
 * side `serve` reads requests off a connection and `respond` answers them by a chain of checks
 * whose order matters: address, login, kind of request, session, and then the method. The flags
 * and counts are atomic because client and server work at the same time.
 */
#include "engine/mcp/client/http_channel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "engine/base/text/text.h"
#include "engine/mcp/tools/call_tool.h"
#include "tests/support/loopback_server.h"

namespace tarv {
namespace {

using test::LoopbackServer;
using testing::HasSubstr;

struct HttpRequest {
  std::string head;
  json::Value message;  // null without a body

  // The colon must follow the name at once, so "Host" doesn't match a line "Hostname: x". Trimming
  // also takes off the carriage return that splitting at '\n' leaves behind. A header that is
  // missing and one that is empty both give an empty text, which the session and version checks
  // rely on.
  std::string header(std::string_view name) const {
    std::string_view rest = head;
    while (!rest.empty()) {
      const std::string_view line = text::next(rest, '\n');
      if (text::startsWithIgnoreCase(line, name) && line.size() > name.size() && line[name.size()] == ':')
        return std::string(text::trim(line.substr(name.size() + 1)));
    }
    return {};
  }
  std::string method() const { return std::string(json::textMember(message, "method")); }
};

// Speaks the protocol as remote servers do, and forgets its session, moves and wants a login when told so.
class RemoteServer {
 public:
  RemoteServer() : server_([this](test::Connection& connection) { serve(connection); }) {}

  std::string url() const { return server_.url() + "/mcp"; }

  std::atomic<bool> wantsLogin = false;
  std::atomic<int> forgets = 0;  // sessions, after so many calls
  std::atomic<bool> breaksStream = false;
  std::atomic<int> ended = 0;  // sessions, by the client
  std::atomic<int> greeted = 0;

 private:
  // `headers` must be whole lines, each with its own \r\n, since Content-Length is put right
  // behind them.
  static void answer(test::Connection& connection, std::string_view status, std::string_view headers,
                     std::string_view body) {
    connection.send(
        fmt::format("HTTP/1.1 {}\r\n{}Content-Length: {}\r\n\r\n{}", status, headers, body.size(), body));
  }
  // Gives the id back just as it came. The request must have one, as it is dereferenced unchecked.
  static void answerJson(test::Connection& connection, const HttpRequest& request, std::string_view result,
                         std::string_view headers = "") {
    answer(connection, "200 OK", fmt::format("Content-Type: application/json\r\n{}", headers),
           fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})",
                       json::toText(*request.message.find("id")), result));
  }
  // The blank line ends the event, so `data` must be a single line.
  static std::string event(std::string_view id, std::string_view data) {
    return fmt::format("id: {}\ndata: {}\n\n", id, data);
  }

  void serve(test::Connection& connection) {
    for (;;) {
      HttpRequest request{.head = connection.readUntil("\r\n\r\n")};
      // An empty head means that the client has no further request on this connection. Until then
      // one connection may carry many.
      if (request.head.empty()) return;
      const std::string length = request.header("Content-Length");
      if (!length.empty()) request.message = *json::parse(connection.readExactly(std::stoul(length)));
      if (!respond(connection, request)) return;
    }
  }

  bool respond(test::Connection& connection, const HttpRequest& request) {
    // The configured address never answers itself: it sends the client to /mcp/. A 307 keeps
    // method and body, so a POST must arrive there again as the same POST.
    if (request.head.contains(" /mcp HTTP")) {
      answer(connection, "307 Temporary Redirect", "Location: /mcp/\r\n", "");
      return true;
    }
    // Stands before the session checks, so that even `initialize` is refused until the new token
    // comes.
    if (wantsLogin && request.header("Authorization") != "Bearer new") {
      answer(connection, "401 Unauthorized", "WWW-Authenticate: Bearer realm=\"x\"\r\n", "");
      return true;
    }
    // The session in force is named by the count of greetings: after the first `initialize` it is
    // s1. A second one makes it s2, and s1 is answered with 404 from then on.
    const std::string session = fmt::format("s{}", greeted.load());
    const std::string method = request.method();
    if (request.head.starts_with("DELETE")) {
      ++ended;
      // The client takes up the stream that was broken after e1. The answer to the old request
      // comes as event e2, on this new GET.
      answer(connection, "204 No Content", "", "");
    } else if (request.head.starts_with("GET") && request.header("Last-Event-ID") == "e1") {
      const std::string data =
          event("e2", fmt::format(R"({{"jsonrpc":"2.0","id":{},"result":{}}})", brokenId_, done));
      answer(connection, "200 OK", "Content-Type: text/event-stream\r\n", data);
    } else if (request.head.starts_with("GET")) {
      // A plain GET asks for a stream of the server's own messages. This server has none to offer,
      // and the client must get along without it.
      answer(connection, "405 Method Not Allowed", "", "");
    } else if (method == "initialize") {
      // No version is agreed on yet, so none may be named. Later requests must name the one from
      // this answer, which `tools/list` checks.
      EXPECT_EQ(request.header("MCP-Protocol-Version"), "");
      answerJson(connection, request, R"({"protocolVersion":"2025-06-18","capabilities":{}})",
                 fmt::format("Mcp-Session-Id: s{}\r\n", ++greeted));
    } else if (request.header("Mcp-Session-Id") != session) {
      const bool none = request.header("Mcp-Session-Id").empty();
      answer(connection, none ? "400 Bad Request" : "404 Not Found", "", "");
    } else if (!request.message.find("id")) {
      answer(connection, "202 Accepted", "", "");
    } else if (method == "tools/list") {
      EXPECT_EQ(request.header("MCP-Protocol-Version"), "2025-06-18");
      // Counts down only on calls of a tool, as `tools/list` was answered above. With 2, the first
      // call leaves 1 and is answered; the second reaches 0 and gets the 404. After that the first
      // operand is false, and the repeated call goes through.
      answerJson(connection, request, R"({"tools":[{"name":"go","inputSchema":{"type":"object"}}]})");
    } else if (forgets > 0 && --forgets == 0) {
      answer(connection, "404 Not Found", "Content-Type: application/json\r\n",
             R"({"jsonrpc":"2.0","id":null,"error":{"code":-32001,"message":"Session not found"}})");
    } else if (breaksStream) {
      // Kept before anything is sent, because the client may come back for the rest as soon as it
      // has read e1.
      brokenId_ = json::toText(*request.message.find("id"));
      connection.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\nretry: 10\n" +
                      event("e1", ""));
      // There is no Content-Length, so the body ends with the connection, and `serve` stops here
      // to end it.
      return false;
    } else {
      answerJson(connection, request, done);
    }
    return true;
  }

  static constexpr std::string_view done = R"({"content":[{"type":"text","text":"gone"}]})";
  std::string brokenId_;
  // Last, so that it is made after the fields its handler uses and is gone before them.
  LoopbackServer server_;
};

// Always offers the old token first, which the server refuses when it wants a login. `renew`
// checks that the channel passes on the status, the challenge and the refused token unchanged.
struct Logins : McpAuthorizer {
  std::optional<SecretString> authorization(const McpServerConfig&, const CallControl&) override {
    return SecretString("Bearer old");
  }
  Renewal renew(const McpServerConfig&, int status, std::string_view challenge, const SecretString& refused,
                const CallControl&) override {
    EXPECT_EQ(status, 401);
    EXPECT_EQ(challenge, "Bearer realm=\"x\"");
    EXPECT_EQ(refused.view(), "Bearer old");
    if (!renews) return {.authorization = {}, .problem = "The login has expired"};
    return {.authorization = SecretString("Bearer new"), .problem = {}};
  }
  bool renews = true;
};

// The manager lives only as long as this function, so its session has been ended by the time the
// caller looks at `ended`. When the tool isn't found, the text is the problem of the one server.
std::string callOnce(RemoteServer& remote, McpAuthorizer* logins = nullptr, int times = 1) {
  McpServerConfig config{.name = "far", .url = remote.url(), .transport = McpTransport::http};
  McpManager manager({.servers = {config}, .workspace = "/", .userHome = "/", .authorizer = logins});
  std::string text;
  while (times-- > 0) {
    const auto found = manager.findTool("mcp_far_go", {});
    if (!found) return manager.status()[0].problem;
    text = mcp_tools::callTool(*found, "{}", {.plain = true})->text;
  }
  return text;
}

TEST(HttpChannel, CallsAndEndsItsSession) {
  RemoteServer remote;
  EXPECT_EQ(callOnce(remote), "gone\n");
  EXPECT_EQ(remote.greeted, 1);
  EXPECT_EQ(remote.ended, 1);
}

TEST(HttpChannel, BeginsAnewWhenTheServerForgot) {
  RemoteServer remote;
  // The second call meets the 404, and must still succeed, by way of a new session.
  remote.forgets = 2;
  EXPECT_EQ(callOnce(remote, nullptr, 2), "gone\n");
  EXPECT_EQ(remote.greeted, 2);
}

TEST(HttpChannel, TakesUpABrokenStream) {
  RemoteServer remote;
  remote.breaksStream = true;
  EXPECT_EQ(callOnce(remote), "gone\n");
}

TEST(HttpChannel, ATokenOfTheConfigurationIsNamedWhenItIsRefused) {
  RemoteServer remote;
  remote.wantsLogin = true;
  McpServerConfig config{.name = "far", .url = remote.url(), .transport = McpTransport::http};
  config.headers = {{"authorization", "Bearer old"}};
  Logins logins;
  McpManager manager({.servers = {config}, .workspace = "/", .userHome = "/", .authorizer = &logins});
  // The authorizer would have given "Bearer new", which the server takes. That the tool isn't
  // found shows that it isn't asked when the configuration has an Authorization header, in
  // whatever case it is written.
  EXPECT_FALSE(manager.findTool("mcp_far_go", {}));
  EXPECT_FALSE(manager.status()[0].needsLogin);
  EXPECT_EQ(manager.status()[0].problem, "the server refused its Authorization header");
}

TEST(HttpChannel, RenewsTheLogin) {
  RemoteServer remote;
  remote.wantsLogin = true;
  Logins logins;
  EXPECT_EQ(callOnce(remote, &logins), "gone\n");
  logins.renews = false;
  // A new manager begins with the old token again, so the renewal is asked for a second time and
  // now fails with its own words.
  EXPECT_EQ(callOnce(remote, &logins), "The login has expired");
}

}  // namespace
}  // namespace tarv
