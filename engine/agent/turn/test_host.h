// A host for tests: it answers what the test says, and else what hosts answer that have nothing to say.
//   TestHost host;
//   host.on.toolEvent = [&](const ToolEvent& event) { ... };
#pragma once

#include <functional>

#include "engine/agent/turn/turn_host.h"

namespace tarv::turn {

// Plays all four parts of a turn's host in one object. Each override looks for a function in `on`
// and calls it if the test has set one; otherwise it does nothing, reports plain success or falls
// back to the base class. A test sets just the answers it cares about and passes the host where a
// TurnHost is wanted.
struct TestHost final : TurnView, TurnTools, TurnRecorder, TurnFacts {
  // An empty function means that the test has no say in that call. They are looked up at each
  // call, so a test may change them between turns or during one.
  struct Answers {
    std::function<void(const AssistantOutput&)> assistantOutput;
    std::function<void(const AgentEvent&)> event;
    std::function<void(const ModelRecovery&)> showRecovery;
    std::function<void(const ToolEvent&)> toolEvent;
    // Gets only the stop reason; the override drops the other two arguments.
    std::function<void(std::optional<StopReason>)> turnFinished;

    // A view, so the test must keep the tools alive as long as the host uses them. TestRun points
    // it at a static array.
    std::span<const ToolDef> tools;
    std::string workspace;
    std::function<std::string(const ToolCall&)> describeCall;
    std::function<Result<ToolCheckAnswer>(const ToolCall&)> checkCall;
    std::function<std::optional<std::string>(const ToolCall&)> refusal;
    std::function<PermissionMode()> permissionMode;
    std::function<Result<PermissionDecision>(const ToolCall&, const PreparedFileMutation&, PermissionMode)>
        decideMutation;
    std::function<Result<PermissionDecision>(const ToolCall&, PermissionMode)> decidePermission;
    std::function<bool(std::string_view)> mayRead;
    std::function<FoundRules(const std::vector<CallTarget>&)> projectRules;
    std::function<Result<ToolRunResult>(const ToolCall&, const ToolPermit&)> execute;

    std::function<Result<>(const RecoveryCheckpoint&)> saveStep;
    std::function<Result<>(const ConversationFrame&)> commitTurn;
    std::function<Result<std::string>(std::string_view)> saveResult;

    std::function<Result<ModelCapabilities>(std::string_view, bool)> modelInfo;
    std::function<Result<std::optional<Credential>>(CredentialKind, CredentialRefresh)> refreshCredential;
    std::function<Result<std::vector<std::string>>()> runtimeContext;
  };
  Answers on;
  // All four parts are this same object, so `all` belongs to this host alone. Steering has no
  // entry in Answers: a test sets all.takeSteering directly, as TestRun does.
  TurnHost all{*this, *this, *this, *this, {}};
  // Lets a test hand over the host itself, as TestRun::ask does with startTurn.
  operator TurnHost&() { return all; }

  void assistantOutput(const AssistantOutput& output) override {
    if (on.assistantOutput) on.assistantOutput(output);
  }
  void event(const AgentEvent& event) override {
    if (on.event) on.event(event);
  }
  void showRecovery(const ModelRecovery& recovery) override {
    if (on.showRecovery) on.showRecovery(recovery);
  }
  void toolEvent(const ToolEvent& event) override {
    if (on.toolEvent) on.toolEvent(event);
  }
  void turnFinished(std::uint64_t, TurnEnd, std::optional<StopReason> stop) override {
    if (on.turnFinished) on.turnFinished(stop);
  }

  std::span<const ToolDef> offered() const override { return on.tools; }
  // Views the string in `on`, so it holds only until the test changes that string.
  std::string_view workspace() const override { return on.workspace; }
  std::string describeCall(const ToolCall& call) override {
    // The class name before the call is needed: without it the call would come back to this
    // override and never end. The other fallbacks to TurnTools and TurnFacts work the same way.
    return on.describeCall ? on.describeCall(call) : TurnTools::describeCall(call);
  }
  Result<ToolCheckAnswer> checkCall(const ToolCall& call) override {
    return on.checkCall ? on.checkCall(call) : TurnTools::checkCall(call);
  }
  std::optional<std::string> refusal(const ToolCall& call) override {
    return on.refusal ? on.refusal(call) : TurnTools::refusal(call);
  }
  PermissionMode permissionMode() override {
    return on.permissionMode ? on.permissionMode() : TurnTools::permissionMode();
  }
  Result<PermissionDecision> decideMutation(const ToolCall& call, const PreparedFileMutation& change,
                                            PermissionMode mode) override {
    // Separate from decidePermission: a test that sets one of the two leaves the other at its
    // default.
    return on.decideMutation ? on.decideMutation(call, change, mode)
                             : TurnTools::decideMutation(call, change, mode);
  }
  Result<PermissionDecision> decidePermission(const ToolCall& call, PermissionMode mode) override {
    return on.decidePermission ? on.decidePermission(call, mode) : TurnTools::decidePermission(call, mode);
  }
  // With nothing set, every path may be read.
  bool mayRead(std::string_view path) override { return !on.mayRead || on.mayRead(path); }
  FoundRules projectRules(const std::vector<CallTarget>& targets) override {
    // With nothing set, no project rules are found.
    return on.projectRules ? on.projectRules(targets) : FoundRules();
  }
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit) override {
    return on.execute ? on.execute(call, permit) : TurnTools::execute(call, permit);
  }

  Result<> saveStep(const RecoveryCheckpoint& turn) override {
    // An empty Result is success, so a test that ignores saving never sees a turn fail over it.
    // commitTurn does the same.
    return on.saveStep ? on.saveStep(turn) : Result<>();
  }
  Result<> commitTurn(const ConversationFrame& turn) override {
    return on.commitTurn ? on.commitTurn(turn) : Result<>();
  }
  // Follows from whether the test has set saveResult, so the two cannot disagree.
  bool savesResults() const override { return static_cast<bool>(on.saveResult); }
  // Call it only when savesResults() is true: unlike the others it has no fallback, and an empty
  // std::function throws.
  Result<std::string> saveResult(std::string_view text) override { return on.saveResult(text); }

  Result<ModelCapabilities> modelInfo(std::string_view model, bool wait) override {
    return on.modelInfo ? on.modelInfo(model, wait) : TurnFacts::modelInfo(model, wait);
  }
  Result<std::optional<Credential>> refreshCredential(CredentialKind kind, CredentialRefresh how) override {
    // The fallback is a success that holds no credential, not an error.
    return on.refreshCredential ? on.refreshCredential(kind, how) : std::nullopt;
  }
  Result<std::vector<std::string>> runtimeContext() override {
    return on.runtimeContext ? on.runtimeContext() : TurnFacts::runtimeContext();
  }
};

}  // namespace tarv::turn
