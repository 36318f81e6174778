// Who answers which request.
#pragma once

#include "engine/acp/serve/message.h"
#include "engine/acp/serve/prompt_runner.h"

namespace tarv {

// Takes the client's messages one line at a time and keeps the prompt runner that works beside
// them. It holds the server by reference, so the server must outlive it. Requests, notifications
// and replies share the private take, which both public entrances end in.
class Dispatcher {
 public:
  explicit Dispatcher(AcpServer& server) : server_(server), prompts_(server) {}

  // One line of the client. An error of the output ends the server.
  Result<> take(std::string_view line);
  // For a line too long to be read whole: it is refused, under its own id if the beginning shows
  // one.
  Result<> refuseLongLine(std::string_view beginning);
  bool shutdownAsked() const { return shutdown_; }

  PromptRunner& prompts() { return prompts_; }

 private:
  Result<> take(acp::ClientMessage message);
  Result<> answer(RpcRequest request);
  Result<> send(const RpcId& id, const RpcAnswer& answer);
  void notice(const RpcRequest& notification);

  RpcAnswer cancelSession(const json::Value& params);
  RpcAnswer closeSession(const json::Value& params);
  bool stopPrompt();
  void cancelRequest(const json::Value& params);
  Result<> prompt(RpcRequest request);
  std::expected<void, RpcError> attachFor(const json::Value& params);

  AcpServer& server_;
  PromptRunner prompts_;
  // Set by a shutdown request and not cleared again.
  bool shutdown_ = false;
};

}  // namespace tarv
