// The tools of a one-shot run: who is asked about them, and who follows them.
#pragma once

#include <set>

#include "engine/commands/ask_calls.h"
#include "engine/commands/ask_options.h"
#include "engine/commands/terminal_questions.h"
#include "engine/run/run_tools.h"

namespace tarv {

class AskTools final : public RunTools {
 public:
  // All are lent.
  AskTools(const Setup& setup, const AskOptions& options, AskOutput& output, TerminalQuestions& questions,
           const CancelToken& cancel);
  ~AskTools() override { closeCommandCalls(); }

  AskCalls& calls() { return calls_; }

  Result<PermissionDecision> decideMutation(const ToolCall& call, const PreparedFileMutation& change,
                                            PermissionMode mode) override;
  Result<PermissionDecision> decidePermission(const ToolCall& call, PermissionMode mode) override;
  Result<ToolRunResult> execute(const ToolCall& call, const ToolPermit& permit) override;

 private:
  Result<ApprovalDecision> ask(const ApprovalRequest& request, const ToolCall& call,
                               const CancelToken& cancel) override;
  CancelToken cancelToken() const override { return cancel_; }
  void tellWait(std::string_view text) override;
  void follow(ToolContext& context) override;
  Result<PermissionDecision> settle(const ToolCall& call, PermissionMode mode,
                                    Result<PermissionDecision> decision);

  const AskOptions& options_;
  AskOutput& output_;
  TerminalQuestions& questions_;
  const CancelToken cancel_;
  AskCalls calls_;
  std::set<std::string> toldHeld_;  // the titles of held actions that the user has read of
};

}  // namespace tarv
