// Questions of MCP servers to the user: the client shows a form, or an address to open.
#pragma once

#include <list>

#include "engine/acp/server.h"

namespace tarv {

struct Elicitation {
  enum class Mode : std::uint8_t { form, url };

  Mode mode = Mode::form;
  std::string server;      // that asks
  std::string toolCallId;  // during which it asks
  std::string message;
  json::Value params;  // as the server sent them
  // Of an address.
  std::string url;
  std::string host;
  std::string id;  // the server's own, by which it tells later that the user is done there; may be empty
};

// Any thread may use it.
class Elicitations {
 public:
  explicit Elicitations(AcpServer& server) : server_(server) {}

  // Waits for the user. The answer is the result of `elicitation/create` as JSON text:
  // {"action":"accept","content":{…}}. Errors: McpInputRequired (the client can't show it, or gave no
  // answer), InvalidRequest, LimitExceeded, Cancelled (also when the time is up).
  Result<std::string> ask(const Elicitation& elicitation, const CallControl& control);

  // An MCP server tells that what the user had to do at an address is done: the client may close it.
  void complete(std::string_view server, std::string_view id);
  // Addresses that the call's servers asked to open are of no use any more.
  void endCall(std::string_view toolCallId);

 private:
  struct Address {
    std::string server;
    std::string id;
    std::string clientId;
    std::string toolCallId;
    std::int64_t expiresMs = 0;
    bool answered = false;
    bool done = false;
  };

  bool track(const Elicitation& elicitation, std::string_view clientId);
  void drop(std::string_view clientId);
  Result<std::string> takeAnswer(const Elicitation& elicitation, const json::Value& answer,
                                 std::string_view clientId);
  void tellComplete(std::string_view clientId);

  AcpServer& server_;
  std::mutex mutex_;
  std::list<Address> addresses_;
  std::uint64_t next_ = 1;
};

}  // namespace tarv
