// The tools of the client's session: the client is asked for permission, and follows the calls.
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>

#include "engine/acp/prompt.h"
#include "engine/acp/updates/event_stream.h"
#include "engine/acp/updates/turn_updates.h"
#include "engine/run/run_tools.h"

namespace tarv {

class SessionTools final : public RunTools {
 public:
  SessionTools(AcpServer& server, AcpSession& session);
  ~SessionTools() override { closeCommandCalls(); }

  // While a prompt runs: who follows its calls, and what ends them.
  class Prompt {
   public:
    // `events`: where the client hears of each step; null: nowhere.
    Prompt(SessionTools& tools, const PromptContext& context, TurnUpdates& updates,
           std::shared_ptr<EventStream> events);
    ~Prompt();
    Prompt(const Prompt&) = delete;

   private:
    SessionTools& tools_;
  };

  PermissionMode permissionMode() override { return session_.permissionMode; }
  std::string describeCall(const ToolCall& call) override;
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit) override;

 private:
  Result<ApprovalDecision> ask(const ApprovalRequest& request, const ToolCall& call,
                               const CancelToken& cancel) override;
  void commandCallEnded(const ToolCall& call, bool failed) override;
  CancelToken cancelToken() const override;
  void tellWait(std::string_view text) override;
  void follow(ToolContext& context) override;

  AcpServer& server_;
  AcpSession& session_;

  mutable std::mutex mutex_;  // guards the rest, but for calls of the prompt itself
  std::condition_variable promptBegan_;
  TurnUpdates* updates_ = nullptr;       // of the running prompt
  std::shared_ptr<EventStream> events_;  // likewise; null: the client wants none
  CancelToken cancel_;                   // likewise
  std::set<CancelSource*> questions_;
};

}  // namespace tarv
