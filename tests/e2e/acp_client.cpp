/*
 * Drives a `tarv acp` process through its standard input and output, with one JSON message on each
 * line. A request gets the next number, and answerTo() reads messages until the answer with that
 * number is there. What comes before it goes through take(), which keeps other answers and updates
 * and hands the server's own requests to onRequest. Nothing is read between calls, so updates and
 * callbacks move on only while an answer is awaited.
 */
#include "tests/e2e/acp_client.h"

#include "native/file.h"

namespace tarv::test::e2e {

AcpClient::AcpClient(const Tarv& tarv, std::string_view capabilities)
    : server_(tarv.start({"acp"})), folder_(tarv.workspace.path()) {
  const json::Value answer =
      call("initialize", {{"protocolVersion", 1}, {"clientCapabilities", parsed(std::string(capabilities))}});
  EXPECT_TRUE(answer.find("result")) << json::toText(answer);
}

// The closed input is what tells the server to end; it has 20 seconds to do so.
AcpClient::~AcpClient() {
  server_.input().close();
  EXPECT_TRUE(server_.waitFor(20000)) << "tarv acp did not end with its client";
}

void AcpClient::open() {
  const json::Value answer = call("session/new", {{"cwd", folder_}, {"mcpServers", json::Array()}});
  const json::Value* result = answer.find("result");
  ASSERT_TRUE(result) << json::toText(answer);
  session_ = json::textMember(*result, "sessionId");
}

json::Value AcpClient::prompt(std::string text) {
  return call("session/prompt", {{"sessionId", session_},
                                 {"prompt", json::Array{json::Object{{"type", "text"}, {"text", text}}}}});
}

json::Value AcpClient::call(std::string_view method, json::Object params) {
  return answerTo(send(method, std::move(params)));
}

std::int64_t AcpClient::send(std::string_view method, json::Object params) {
  write(json::toText(json::Object{
            {"jsonrpc", "2.0"}, {"id", ++lastId_}, {"method", method}, {"params", std::move(params)}}) +
        "\n");
  return lastId_;
}

void AcpClient::notify(std::string_view method, json::Object params) {
  write(json::toText(json::Object{{"jsonrpc", "2.0"}, {"method", method}, {"params", std::move(params)}}) +
        "\n");
}

// A pipe may take a part of the bytes, so what it took is cut off and the rest is offered again.
// On WouldBlock nothing was taken, and the loop tries once more.
void AcpClient::write(std::string_view bytes) {
  while (!bytes.empty()) {
    const auto written = native::write(server_.input(), bytes);
    if (!written && written.error() != Error::WouldBlock) return;  // the server has gone
    bytes.remove_prefix(written.value_or(0));
  }
}

// Null if the server ends or falls silent first. The answer is removed when it is returned, so a
// number can be asked for once.
json::Value AcpClient::answerTo(std::int64_t id) {
  while (!answers_.contains(id)) {
    const json::Value message = next();
    if (message.isNull()) return {};
    take(message);
  }
  return answers_.extract(id).mapped();
}

void AcpClient::take(const json::Value& message) {
  const json::Value* id = message.find("id");
  // Without a method it is an answer; with a method and an id, a request; with a method alone, a
  // notification.
  if (!message.find("method")) {
    if (id && id->integer()) answers_[*id->integer()] = message;
    return;
  }
  if (id) {
    const auto result = onRequest ? onRequest(message) : std::nullopt;
    if (result)
      write(json::toText(json::Object{{"jsonrpc", "2.0"}, {"id", *id}, {"result", *result}}) + "\n");
    return;
  }
  const json::Value* params = message.find("params");
  if (const json::Value* update = params ? params->find("update") : nullptr) updates_.push_back(*update);
  if (onNotification) onNotification(message);
}

// Null when none comes any more.
json::Value AcpClient::next() {
  // One read may bring several lines or half of one. The first whole line is taken, and the rest
  // stays in the buffer for the next call.
  std::size_t end;
  while ((end = buffer_.find('\n')) == buffer_.npos) {
    char bytes[65536];
    const bool ready = native::waitReadable(server_.output(), 30000);
    const auto got = ready ? native::readSome(server_.output(), bytes) : 0;
    if (!got || *got == 0) {
      ADD_FAILURE() << (ready ? "tarv acp has ended" : "tarv acp says nothing any more");
      return {};
    }
    buffer_.append(bytes, *got);
  }
  const json::Value message = parsed(buffer_.substr(0, end));
  buffer_.erase(0, end + 1);
  return message;
}

}  // namespace tarv::test::e2e
