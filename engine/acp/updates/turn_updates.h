// Shows a running turn to the client: answers, thoughts, notices, tool calls, retries, how full the context
// is.
#pragma once

#include "engine/acp/prompt.h"
#include "engine/acp/updates/agent_text.h"
#include "engine/acp/updates/client_updates.h"
#include "engine/acp/updates/tool_calls.h"
#include "engine/agent/turn/turn_view.h"

namespace tarv {

// One for each prompt, however many turns it takes.
class TurnUpdates final : public TurnView {
 public:
  // `tools`: of the session, lent.
  TurnUpdates(PromptContext& prompt, std::span<const ToolDef> tools);

  void assistantOutput(const AssistantOutput& output) override;
  void thought(std::string_view text) override;
  void notice(std::string_view text, NoticeLevel level, bool once) override;
  void event(const AgentEvent& event) override;
  void showRecovery(const ModelRecovery& state) override;
  std::string providerError(int status, std::string_view said,
                            std::optional<CredentialKind> credential) override;
  void toolEvent(const ToolEvent& event) override { calls_.onEvent(event); }
  void workEnded(std::string_view callId) override { calls_.workEnded(callId); }
  void turnFinished(std::uint64_t turnId, TurnEnd end, std::optional<StopReason> stop) override;

  void contextUse(std::optional<std::uint64_t> inputTokens,
                  std::optional<std::uint64_t> outputTokens) override;
  // What the user wrote while the turn ran; the client shows it where the turn takes it in.
  Result<TakenSteering> takeSteering(SteeringBoundary boundary);
  // The requests that brought it, to be answered with the prompt.
  std::vector<RpcId> takeAbsorbed() { return std::exchange(absorbed_, {}); }

  acp::AgentTextSink& text() { return text_; }
  acp::ToolCallUpdates& calls() { return calls_; }

  // How the prompt will be answered. `stopFixed`: the turn gave that reason for a normal end itself.
  StopReason stopReason() const { return stop_; }
  bool stopFixed() const { return stopFixed_; }

 private:
  PromptContext& prompt_;
  acp::ClientUpdates client_;
  acp::AgentTextSink text_;
  acp::ToolCallUpdates calls_;
  StopReason stop_ = StopReason::endTurn;
  bool stopFixed_ = false;
  std::vector<RpcId> absorbed_;
};

namespace acp {

// A sentence of the server's own: a notice where the client shows those, else a message of the agent.
void sendAgentText(AcpServer& server, NoticeLevel level, std::string_view text);

}  // namespace acp
}  // namespace tarv
