// An editor that works with `tarv acp`:
//   Editor client(tarv);
//   const std::string session = client.open();
//   client.ask("session/prompt", client.prompt("Mend it."));
#pragma once

#include "tests/e2e/tarv.h"

namespace tarv::test::e2e {

class Editor {
 public:
  explicit Editor(const Tarv& tarv, std::vector<std::string> arguments = {});
  ~Editor();

  // Lines go out as they are.
  void send(std::string_view line);
  std::int64_t request(std::string_view method, std::string_view params);
  void notify(std::string_view method, std::string_view params);
  // Reads until the answer is there: the whole message. Null when tarv has ended before.
  json::Value answer(std::int64_t id);
  json::Value ask(std::string_view method, std::string_view params) {
    return answer(request(method, params));
  }
  // Reads one message; null at the end.
  json::Value next();

  // Initializes and opens a session in the workspace.
  const std::string& open();
  std::string prompt(std::string_view text) const;  // parameters
  std::string withSession() const;                  // likewise, and nothing else

  // All updates so far as their kinds: "tool_call tool_call_update agent_message_chunk".
  std::string kinds() const;
  // What the agent has said.
  std::string said() const;

  // Ends the input and waits: the exit status.
  int end();

  std::string capabilities = "{}";  // what the client says of itself, for open()
  std::string mcpServers = "[]";    // that it brings, likewise
  std::string wishes;               // more of the session: R"(,"hooks":{})"
  std::string session;
  std::vector<json::Value> updates;
  // The answer to a request for permission: an option's id. "": none is given yet.
  std::function<std::string(const json::Value& params)> permit = [](const json::Value&) {
    return "allow_once";
  };
  int pid() const { return child_.pid(); }
  process::Child& process() { return child_; }

 private:
  bool readMore();

  const Tarv& tarv_;
  process::Child child_;
  std::string buffer_;
  std::int64_t lastId_ = 0;
};

}  // namespace tarv::test::e2e
