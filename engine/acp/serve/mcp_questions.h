// Hands the questions of MCP servers to the client, as far as it can show them.
#pragma once

#include "engine/acp/elicitation.h"
#include "engine/acp/updates/event_stream.h"
#include "engine/mcp/questions.h"

namespace tarv {

class ClientQuestions final : public McpQuestions {
 public:
  explicit ClientQuestions(AcpServer& server) : server_(server), elicitations_(server) {}

  // While a prompt runs: where the client hears of each question; null: nowhere.
  void tell(std::shared_ptr<EventStream> events) { events_ = std::move(events); }

  bool takesForms() const override { return server_.client.formElicitation; }
  bool takesAddresses() const override { return server_.client.urlElicitation; }
  Result<std::string> ask(const McpQuestion& question, const CancelToken& cancel) override;
  void addressDone(std::string_view server, std::string_view id) override {
    elicitations_.complete(server, id);
  }
  void endCall(std::string_view toolCallId) override { elicitations_.endCall(toolCallId); }

 private:
  Result<std::string> askUser(const McpQuestion& question, const CancelToken& cancel);

  AcpServer& server_;
  Elicitations elicitations_;
  std::atomic<std::shared_ptr<EventStream>> events_;
};

}  // namespace tarv
