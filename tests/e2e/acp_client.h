// A client of `tarv acp`, for tests:
//   AcpClient client(tarv);
//   client.open();
//   client.prompt("Say hello.");
//   EXPECT_EQ(client.updates().size(), 3u);
#pragma once

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {

class AcpClient {
 public:
  // `capabilities`: what it says of itself, as JSON text.
  explicit AcpClient(const Tarv& tarv, std::string_view capabilities = "{}");
  ~AcpClient();  // closes the pipe, and waits for the server's end

  // A new session in the workspace.
  void open();
  const std::string& session() const { return session_; }

  // The whole answer. Whatever comes before it is kept or, if it is a request, answered.
  json::Value call(std::string_view method, json::Object params = {});
  json::Value prompt(std::string text);
  // Without waiting: the request's number, for answerTo().
  std::int64_t send(std::string_view method, json::Object params);
  json::Value answerTo(std::int64_t id);
  void notify(std::string_view method, json::Object params);
  void write(std::string_view bytes);

  // Answers the server's requests; nothing: it never gets an answer.
  std::function<std::optional<json::Value>(const json::Value& request)> onRequest;
  // Sees each notification as it comes.
  std::function<void(const json::Value& notification)> onNotification;

  // The `update` objects since the last call.
  std::vector<json::Value> updates() { return std::exchange(updates_, {}); }

  process::Child& server() { return server_; }

 private:
  json::Value next();
  void take(const json::Value& message);

  process::Child server_;
  std::string session_;
  std::string folder_;
  std::string buffer_;
  std::int64_t lastId_ = 0;
  std::map<std::int64_t, json::Value> answers_;
  std::vector<json::Value> updates_;
};

}  // namespace tarv::test::e2e
