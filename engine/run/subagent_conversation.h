// One subagent: a conversation like that of `tarv ask`, in a session of its own, with the model, the folder
// and at most the rights of the agent that started it.
#pragma once

#include "engine/run/run_facts.h"
#include "engine/run/run_subagents.h"

namespace tarv {

// What it may not do by itself is asked of its parent.
class SubagentTools final : public RunTools {
 public:
  SubagentTools(const Setup& setup, RunTools& lead, const RunSubagents& team, PendingApprovals& requests,
                PermissionMode mostMode)
      : RunTools(setup),
        name_(setup.agentName),
        lead_(lead),
        team_(team),
        requests_(requests),
        mostMode_(mostMode) {}
  ~SubagentTools() override { closeCommandCalls(); }

  // `arrival` is cancelled once its parent has written something.
  void beginWork(const CancelToken& cancel, std::function<CancelToken()> arrival) {
    cancel_ = cancel;
    arrival_ = std::move(arrival);
  }
  // Its profile may ask for less than its parent has, never for more.
  PermissionMode permissionMode() override { return std::min(lead_.permissionMode(), mostMode_); }

 private:
  Result<ApprovalDecision> ask(const ApprovalRequest& request, const ToolCall& call,
                               const CancelToken& cancel) override {
    ApprovalRequest mine = request;
    mine.receiver = receiverOf(call);
    return requests_.ask(name_, mine, call, cancel);
  }
  void follow(ToolContext& context) override { context.steering = arrival_ ? arrival_() : CancelToken(); }
  CancelToken cancelToken() const override { return cancel_; }
  std::string userRequests(std::span<const ConversationFrame>, const UserInput&) override {
    return team_.userRequests();
  }

  const std::string name_;
  RunTools& lead_;
  const RunSubagents& team_;
  PendingApprovals& requests_;
  const PermissionMode mostMode_;
  CancelToken cancel_;
  std::function<CancelToken()> arrival_;
};

namespace subagentRun {
// What a past turn of a subagent has given.
SubagentTurn turnOf(const ConversationFrame& frame);
// By which clients know whose call it is.
std::string shownCallId(std::string_view agent, std::string_view callId);
bool isShownCallId(std::string_view id);
}  // namespace subagentRun

// The way of a subagent to its parent; it has no subagents itself.
class ParentMail final : public SubagentService {
 public:
  explicit ParentMail(std::function<Result<>(const std::string&)> tell) : tell_(std::move(tell)) {}
  Result<ToolOutput> run(const SubagentRequest& request, const ToolContext& call) override;

 private:
  const std::function<Result<>(const std::string&)> tell_;
};

class SubagentRun final : public SubagentConversation {
 public:
  // All but the plan lent.
  SubagentRun(const SubagentPlan& plan, const PromptRun& lead, const RunSubagents& team,
              PendingApprovals& requests);

  void instruct(std::string instructions) override { newInstructions_ = std::move(instructions); }
  SubagentTurn runTurn(UserInput prompt, const CancelToken& cancel, SubagentSteering steering) override;

 private:
  ModelCapabilities capabilitiesOf(const std::string& model) const;
  profiles::Loaded<void> chooseProfile();
  Result<> openSession();
  Result<> prepare();
  std::string ownPrompt() const;
  std::string systemPrompt() const;

  const SubagentPlan plan_;
  const std::string parent_;  // its session
  RunTools& lead_;
  TurnView& leadView_;
  TurnView* const client_;       // null: nobody follows its calls
  RunObserver* const observer_;  // of its parent; null: nobody watches
  const RunSubagents& team_;
  PendingApprovals& requests_;

  RunBase& leadBase_;
  RunBase base_;
  ModelCapabilities capabilities_;
  std::string basePrompt_;
  std::optional<Profile> profile_;
  std::string instructions_;
  std::optional<std::string> newInstructions_;

  ParentMail mail_{[this](const std::string& message) { return team_.tell(plan_, message); }};
  std::unique_ptr<sessions::Session> session_;  // from the first turn on, as all that follows
  std::unique_ptr<SubagentTools> tools_;
  std::vector<ConversationFrame> history_;
  ProviderMemory memory_;
};

}  // namespace tarv
