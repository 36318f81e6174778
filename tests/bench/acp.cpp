// What a client of `tarv acp` waits for: the first answer, and each word on its way from the model.
//   tools/build release tarv bench_acp && build/release/tests/bench/bench_acp
#include "native/std.h"

#include <fmt/core.h>
#include <unistd.h>

#include "engine/base/files/test_folder.h"
#include "engine/base/json/json.h"
#include "native/folders.h"
#include "native/pipes.h"
#include "native/process.h"
#include "tests/support/loopback_server.h"
#include "tests/support/model_reply.h"

using namespace tarv;
using Clock = std::chrono::steady_clock;

namespace {

// With this many samples the index for 99 of 100 is 990, which leaves nine slower ones above it.
constexpr int words = 1000;

// Ticks of the steady clock, which callers treat as nanoseconds when they divide by 1e6. Both
// speak and main read it, so a stamp that went through the child as text can be subtracted from a
// later reading.
std::int64_t nowNs() {
  return Clock::now().time_since_epoch().count();
}

// Each piece says when it was sent.
void speak(test::Connection& connection) {
  const std::string head = connection.readUntil("\r\n\r\n");
  // The first letter is left out, so both Content-Length and content-Length are found. The 15
  // added below is the length of the text searched for, which puts strtoul on the first digit.
  const std::size_t length = head.find("ontent-Length: ");
  if (length == head.npos) return;
  connection.readExactly(std::strtoul(head.c_str() + length + 15, nullptr, 10));
  const auto writer = test::makeWireWriter(test::Wire::responses, "scripted", 1);
  // Frames a text as one HTTP chunk: its size in hexadecimal, then the bytes. A text of 26 bytes
  // goes out as 1a, a line end, the text and another line end.
  const auto send = [&](const std::string& text) {
    return connection.send(fmt::format("{:x}\r\n{}\r\n", text.size(), text));
  };
  connection.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nTransfer-Encoding: chunked\r\n\r\n");
  const test::ModelAnswer answer;
  send(writer->begin(answer));
  for (int i = 0; i < words; ++i) {
    connection.sleep(std::chrono::milliseconds(2));
    // The stamp is taken after the pause and just before sending, so the 2 ms between words are
    // not part of the measured delay.
    if (!send(writer->text(fmt::format("at {} ", nowNs())))) return;
  }
  send(writer->end(answer));
  // A chunk of size zero ends a chunked body; without it the reader would still wait for more.
  connection.send("0\r\n\r\n");
}

class Client {
 public:
  explicit Client(const std::string& home) {
    // Found from the place of this program, not from the current folder:
    // build/release/tests/bench/bench_acp leads to build/release/tarv.
    const std::string tarv = paths::resolve({*paths::parent(native::ownExecutable()), "../../tarv"});
    auto child = native::spawn({.program = tarv,
                                .arguments = {"tarv", "acp"},
                                .folder = home,
                                .environment = {{"HOME=" + home, "PATH=/usr/bin:/bin", "TARV_LOCAL_TITLES="}},
                                .input = native::Stream::pipe,
                                .output = native::Stream::pipe});
    if (!child) std::exit(1);
    child_ = std::move(*child);
  }
  ~Client() {
    // The input is given up before the reap, so that the child can see the end of its requests.
    child_.input = {};
    child_.reap();
  }

  // The params go into the message as they are and must already be JSON. Ids count from 1 in each
  // client.
  void send(std::string_view method, std::string_view params) {
    const std::string line = fmt::format(
        "{{\"jsonrpc\":\"2.0\",\"id\":{},\"method\":\"{}\",\"params\":{}}}\n", ++id_, method, params);
    std::string_view rest = line;
    // A pipe may take just a part of what it is given, so the loop goes on with the rest.
    while (!rest.empty()) {
      const ssize_t sent = ::write(child_.input.fd(), rest.data(), rest.size());
      if (sent > 0) rest.remove_prefix(static_cast<std::size_t>(sent));
    }
  }
  // The next message, as soon as it is there.
  json::Value next() {
    // One read may bring half a message or several. Whatever follows the first line end stays in
    // buffer_, and a later call returns it without waiting on the pipe.
    std::size_t end;
    while ((end = buffer_.find('\n')) == buffer_.npos) {
      char bytes[65536];
      (void)native::waitReadable(child_.output, -1);
      const auto got = native::readSome(child_.output, bytes);
      if (!got || *got == 0) {
        fmt::print("tarv acp has ended\n");
        std::exit(1);
      }
      buffer_.append(bytes, *got);
    }
    // The view points into buffer_, so the parsing has to come before the erase moves the bytes.
    auto message = json::parse(std::string_view(buffer_).substr(0, end));
    buffer_.erase(0, end + 1);
    return message ? std::move(*message) : json::Value();
  }
  // Drops notifications, which have no id, and requests from the agent, which have both id and
  // method. The id is not compared with the one sent, so a caller must have one request open at a
  // time.
  json::Value answer() {
    for (;;) {
      json::Value message = next();
      if (message.find("id") && !message.find("method")) return message;
    }
  }

 private:
  native::Child child_;
  std::string buffer_;
  int id_ = 0;
};

// Needs at least one time. Of 30 sorted times it shows those at 3, 15 and 29; of 1000, those at
// 100, 500 and 990.
void print(std::string_view what, std::vector<double> times) {
  std::ranges::sort(times);
  fmt::print("{:<18} {:.3f} ms, typically {:.3f} ms, 99 of 100 within {:.3f} ms\n", what,
             times[times.size() / 10], times[times.size() / 2], times[times.size() * 99 / 100]);
}

}  // namespace

int main() {
  test::LoopbackServer model(speak);
  const TestFolder home;
  (void)fs::makeDir(home.folder(), ".tarv", 0700);
  home.write(".tarv/settings.json",
             fmt::format(R"({{"provider":"local","models":{{"local":"scripted"}},"providers":{{"local":)"
                         R"({{"protocol":"openai-responses","base_url":"{}","auth":{{"type":"none"}}}}}}}})",
                         model.url()));

  std::vector<double> starts;
  for (int round = 0; round < 30; ++round) {
    const std::int64_t start = nowNs();
    Client client(home.path());
    client.send("initialize", R"({"protocolVersion":1,"clientCapabilities":{}})");
    client.answer();
    // Starting the process counts, since the clock was read before the client was made. Ending it
    // does not, because the client is destroyed after this line.
    starts.push_back(static_cast<double>(nowNs() - start) / 1e6);
  }
  print("initialize", std::move(starts));

  Client client(home.path());
  client.send("initialize", R"({"protocolVersion":1,"clientCapabilities":{}})");
  client.answer();
  client.send("session/new", fmt::format(R"({{"cwd":"{}","mcpServers":[]}})", home.path()));
  const json::Value session = client.answer();
  client.send("session/prompt",
              fmt::format(R"({{"sessionId":"{}","prompt":[{{"type":"text","text":"Count."}}]}})",
                          json::textMember(*session.find("result"), "sessionId")));
  std::vector<double> delays;
  // The prompt's answer is not awaited with answer(), which would throw away the very updates to
  // be timed.
  for (;;) {
    const json::Value message = client.next();
    const std::int64_t now = nowNs();
    // A message without a method is the response to the prompt, so the turn is over.
    if (!message.find("method")) break;
    const json::Value* params = message.find("params");
    const json::Value* update = params ? params->find("update") : nullptr;
    if (!update || json::textMember(*update, "sessionUpdate") != "agent_message_chunk") continue;
    const std::string text(json::textMember(*update->find("content"), "text"));
    // If several words arrive in one update, the first stamp counts, which is the oldest. A text
    // without a stamp gives 0 and is left out.
    const std::size_t at = text.find("at ");
    const std::int64_t sent = at == text.npos ? 0 : std::strtoll(text.c_str() + at + 3, nullptr, 10);
    if (sent) delays.push_back(static_cast<double>(now - sent) / 1e6);
  }
  if (delays.empty()) return fmt::print("no word came\n"), 1;
  print("a streamed word", std::move(delays));
}
