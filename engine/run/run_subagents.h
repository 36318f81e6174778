// The subagents of a run: the tool that speaks to them, and what each of them works with.
#pragma once

#include "engine/agent/subagents/actions.h"
#include "engine/run/run_turns.h"

namespace tarv {

// While a prompt is answered. A run that saves nothing has no subagents.
class RunSubagents final : public SubagentHost {
 public:
  RunSubagents(const PromptRun& lead, AgentRuntime& runtime);
  ~RunSubagents() override;

  std::unique_ptr<SubagentConversation> open(const SubagentPlan& plan, PendingApprovals& requests) override;
  Result<SessionBinding> bindingOf(const std::string& id) override;
  SubagentTurn readTurn(const std::string& id, const std::string& workId) override;
  void delegated(const Delegation& work) override;
  void idle(const std::vector<std::string>& callIds) override;
  Result<PermissionDecision> decideFor(const PendingApprovals::Entry& request) override;

  // Before the first turn.
  void begin(const UserInput& prompt);

  // What the user has asked of the lead; for the subagents' threads.
  std::string userRequests() const;
  // Of a subagent to the lead; likewise.
  Result<> tell(const SubagentPlan& from, std::string_view message) const {
    return runtime_.registry.tell(from.id, message);
  }

 private:
  std::vector<ImageEntry> findImages(std::string_view text) const;
  std::expected<SubagentChoice, ToolOutput> choose(const SubagentRequest& request);
  std::expected<std::string, ToolOutput> modelCalled(const std::string& name) const;

  const PromptRun& lead_;
  AgentRuntime& runtime_;
  SubagentActions actions_;
  mutable std::mutex mutex_;  // several calls of the tool may run at once: guards the lead's list of models
  std::string userRequests_;
  std::vector<ImageEntry> promptImages_;
};

}  // namespace tarv
