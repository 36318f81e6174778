// The tools of a run: which there are, what they may do, and how they are run. Whoever runs the agent says
// who is asked for permission, and who follows the calls.
#pragma once

#include <shared_mutex>

#include "engine/agent/turn/turn_tools.h"
#include "engine/conversation/tool_context.h"
#include "engine/mcp/server_entry.h"
#include "engine/permissions/session_permissions.h"
#include "engine/run/run_base.h"
#include "engine/run/run_search.h"
#include "engine/run/run_vision.h"
#include "engine/run/safety_reviewer.h"
#include "engine/sessions/session.h"
#include "engine/shell/sessions.h"
#include "engine/skills/session_skills.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/toolbox_host.h"
#include "engine/web/web_fetch.h"

namespace tarv {

class HookContext;
class McpCalls;
class McpQuestions;
class RunMcp;
class RunObserver;

// Those of any run, to tell of its calls.
std::vector<ToolDef> allBuiltInTools();

// Lives as long as its session: commands go on between turns, and files stay known.
class RunTools : public TurnTools {
 public:
  struct Setup {
    const RunBase& base;                   // lent, as the session is
    sessions::Session* session = nullptr;  // null: nothing is saved
    PermissionState stored = {};           // the user's answers in earlier runs of the session
    std::optional<std::uint64_t> commandLimitMs = {};
    // Carried out by the client, in place of ours of the same names; subagents have neither.
    std::span<const ToolDef> hostTools = {};
    std::string agentName = {};                    // of a subagent, which starts none itself
    std::vector<McpServerConfig> mcpServers = {};  // that the client names, before those of the settings
    McpQuestions* questions = nullptr;             // lent; null: nobody answers what MCP servers ask
    RunMcp* mcp = nullptr;  // of the agent that started this one: they share the servers
  };
  explicit RunTools(const Setup& setup);
  ~RunTools() override;

  // The user's rules that hold for all of the next turn, which answers this prompt.
  ProjectInstructions beginTurn(std::span<const ConversationFrame> history, const UserInput& prompt);
  std::span<const ToolDef> all() const { return tools_; }
  std::vector<ToolDef> hostTools() const;
  std::optional<std::uint64_t> commandLimitMs() const { return context_.limits.commandMs; }
  // Commands that go on in the background; they end with this.
  std::vector<std::string> runningCommands() const { return shellSessions_.running(); }
  const SafetyReviewer& reviewer() const { return reviewer_; }
  RunMcp* mcp() const { return mcp_; }
  const skills::SessionSkills& skills() const { return skills_; }

  PermissionState refusals() const { return permissions_.refusals(); }

  // While a prompt runs: who carries out the calls of the subagent tool. Null: nobody.
  void useSubagents(SubagentService* service) { context_.subagents = service; }
  void useMonitors(MonitorRegistry* monitors) { context_.monitors = monitors; }
  // While a turn runs; null: there are none.
  void useHooks(HookContext* hooks);
  // Likewise; null: nobody watches.
  void useObserver(RunObserver* observer);
  std::string agentName() const { return std::string(context_.agentName); }
  // Whether this run's agent may itself make a call that a subagent has asked for. May ask the user.
  Result<PermissionDecision> decideForChild(const ToolCall& call, const ApprovalRequest& request) {
    return permissions_.decideForChild(call, request, permissionMode());
  }

  std::span<const ToolDef> offered() const override { return offered_; }
  compaction::MenuContents toolboxMenu() const override;
  compaction::PreparedMenu skillsWithoutToolbox(std::optional<std::uint64_t> contextWindow) const override;
  RequestedSkills requestedSkills(std::string_view prompt) const override;
  std::string_view workspace() const override { return base_.settings.workspace; }
  bool isDenied(std::string_view tool) override {
    return ToolDef::find(tools_, tool) && permissions_.neverAllows(tool, permissionMode());
  }
  std::string describeCall(const ToolCall& call) override;
  std::optional<std::string> refusal(const ToolCall& call) override;
  std::optional<std::string> refusal(const PreparedFileMutation& change) override {
    return reads_.refusal(change);
  }
  PermissionMode permissionMode() override { return base_.settings.permissionMode; }
  Result<PermissionDecision> decideMutation(const ToolCall& call, const PreparedFileMutation& change,
                                            PermissionMode mode) override;
  Result<PermissionDecision> decidePermission(const ToolCall& call, PermissionMode mode) override;
  bool mayRead(std::string_view path) override;
  FoundRules projectRules(const std::vector<CallTarget>& targets) override;
  void conversationShrank(std::span<const ConversationFrame> left) override {
    if (rules_) (void)rules_->beginTurn(left);
  }
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit) override;

 protected:
  // For every action that neither the mode nor a rule settles. May wait for somebody until the cancel. Also
  // from threads of commands that use tarv mcp call, which go on between prompts.
  virtual Result<ApprovalDecision> ask(const ApprovalRequest& request, const ToolCall& call,
                                       const CancelToken& cancel) = 0;
  // Such a call has ended.
  virtual void commandCallEnded(const ToolCall&, bool /*failed*/) {}
  // By the destructor of whoever is asked: ends these calls.
  void closeCommandCalls();
  // Ends whatever a call waits for.
  virtual CancelToken cancelToken() const = 0;
  // By which the safety review judges.
  virtual std::string userRequests(std::span<const ConversationFrame> history, const UserInput& prompt) {
    return SafetyReviewer::requestsOf(history, prompt);
  }
  // Why a call has to wait: one line for the user.
  virtual void tellWait(std::string_view) {}
  // The user's hooks hear that the run waits for a person.
  enum class Attention : std::uint8_t { permission, question };
  void tellAttention(Attention why) const;
  // Before a call runs: where its output and progress go.
  virtual void follow(ToolContext&) {}
  // The running command that a call waits for, stops or types into; empty when there is none.
  std::string receiverOf(const ToolCall& call) const;

 private:
  ProjectInstructions rulesForTurn(std::span<const ConversationFrame> history);
  CancelToken cancelOf(const ToolCall& call) const;
  std::optional<std::string> sessionTitle(const ToolCall& call) const;
  bool hasMcpServers() const;
  std::optional<HookPermissionAnswer> askHooks(const ToolCall& call, std::string_view title) const;
  std::optional<RuleAction> adviceOfHooks(const ToolCall& call) const;
  bool offersToolbox() const;

  const RunBase& base_;
  const std::unique_ptr<RunMcp> ownMcp_;
  RunMcp* const mcp_;
  skills::SessionSkills skills_;
  const std::vector<ToolDef> tools_;
  const std::vector<std::string> onDemand_;  // names of tools
  const ToolboxHost toolbox_;
  std::vector<ToolDef> offered_;
  SafetyReviewer reviewer_;
  RunVision vision_;
  RunSearch search_;
  SessionPermissions permissions_;
  std::unique_ptr<McpCalls> mcpCalls_;  // commands hold on to it
  std::optional<SessionRules> rules_;
  ReadRegistry reads_;
  ShellSessionRegistry shellSessions_;
  WebFetchStore webFetches_;
  mutable std::shared_mutex hooksInUse_;  // a command may outlive the turn that it asks the hooks of
  HookContext* hooks_ = nullptr;
  std::atomic<RunObserver*> observer_ = nullptr;  // subagents ask this agent between its turns, too
  bool numbered_ = false;                         // its ids go on behind the conversation's
  ToolContext context_;                           // what all calls have in common
};

}  // namespace tarv
