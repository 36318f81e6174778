// Shows a running turn to the client.
#pragma once

#include "engine/acp/prompt.h"
#include "engine/agent/turn/turn_view.h"

namespace tarv {

class TurnUpdates final : public TurnView {
 public:
  explicit TurnUpdates(PromptContext& prompt) : prompt_(prompt) {}

  void assistantOutput(const AssistantOutput& output) override;

 private:
  PromptContext& prompt_;
};

namespace acp {

// A sentence of the server's own: a notice where the client shows those, else a message of the agent.
void sendAgentText(AcpServer& server, NoticeLevel level, std::string_view text);

}  // namespace acp
}  // namespace tarv
