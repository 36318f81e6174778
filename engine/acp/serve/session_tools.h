// The tools of the client's session: the client is asked for permission, and follows the calls.
#pragma once

#include "engine/acp/prompt.h"
#include "engine/acp/updates/event_stream.h"
#include "engine/acp/updates/turn_updates.h"
#include "engine/run/run_tools.h"

namespace tarv {

class SessionTools final : public RunTools {
 public:
  SessionTools(AcpServer& server, AcpSession& session);

  // While a prompt runs: who follows its calls, and what ends them.
  class Prompt {
   public:
    // `events`: where the client hears of each step; null: nowhere.
    Prompt(SessionTools& tools, const PromptContext& context, TurnUpdates& updates, EventStream* events);
    ~Prompt();
    Prompt(const Prompt&) = delete;

   private:
    SessionTools& tools_;
  };

  PermissionMode permissionMode() override { return session_.permissionMode; }
  std::string describeCall(const ToolCall& call) override;
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit) override;

 private:
  Result<ApprovalDecision> ask(const ApprovalRequest& request, const ToolCall& call) override;
  CancelToken cancelToken() const override { return cancel_; }
  void tellWait(std::string_view text) override;
  void follow(ToolContext& context) override;

  AcpServer& server_;
  AcpSession& session_;
  TurnUpdates* updates_ = nullptr;  // of the running prompt
  EventStream* events_ = nullptr;
  CancelToken cancel_;
};

}  // namespace tarv
