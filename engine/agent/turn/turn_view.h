// What the user sees of a running turn. Who shows nothing takes the answers that stand here.
#pragma once

#include "engine/base/credential.h"
#include "engine/conversation/turn_events.h"

namespace tarv {

class TurnView {
 public:
  virtual ~TurnView() = default;

  virtual void assistantOutput(const AssistantOutput&) {}
  virtual void thought(std::string_view /*text*/) {}
  // With `once`, a text that this run has shown already is dropped.
  virtual void notice(std::string_view /*text*/, NoticeLevel, bool /*once*/) {}
  virtual void event(const AgentEvent&) {}
  // A model call is tried again, or was given up.
  virtual void showRecovery(const ModelRecovery&) {}
  // The sentence that tells the user about a refusal, such as how to sign in again; empty: in the turn's own
  // words. The status and the body are the provider's.
  virtual std::string providerError(int /*status*/, std::string_view /*body*/,
                                    std::optional<CredentialKind>) {
    return {};
  }
  // How full the model's context is.
  virtual void contextUse(std::optional<std::uint64_t> /*inputTokens*/,
                          std::optional<std::uint64_t> /*outputTokens*/) {}

  // Several calls may run at once, each on a thread of its own.
  virtual void toolEvent(const ToolEvent&) {}
  // A subagent works no more on what this call told it. From its thread.
  virtual void workEnded(std::string_view /*callId*/) {}

  // The last call of every turn, exactly once: closes what is still open.
  virtual void turnFinished(std::uint64_t /*turnId*/, TurnEnd, std::optional<StopReason>) {}
};

}  // namespace tarv
