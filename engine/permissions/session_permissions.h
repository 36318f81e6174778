// Decides which tool calls of a session may run: by its mode, the configured rules and what was granted
// before; what is left is asked. Several calls may be decided at once.
#pragma once

#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"
#include "engine/config/values/permission_types.h"
#include "engine/conversation/approval.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/tool.h"
#include "engine/conversation/tool_def.h"
#include "engine/permissions/decision.h"
#include "engine/permissions/review_verdict.h"

namespace tarv {

struct ApprovedTarget;
struct PreparedFileMutation;

namespace permissions {
struct ActionIdentity;
class ReviewEvidence;
}  // namespace permissions

struct HookPermissionAnswer {
  enum class Kind : std::uint8_t { allow, deny, stop, abort };
  Kind kind = Kind::allow;
  std::string reason;  // of deny and stop
};

struct PermissionSetup {
  std::vector<PermissionRule> rules;
  std::string workspace;  // absolute, without links
  std::vector<std::string> addedFolders;
  std::span<const ToolDef> tools;
  bool readOnly = false;   // TARV_READ_ONLY is 1: nothing may change anything, full access or not
  std::string controlDir;  // which no file tool writes; may be empty
  PermissionState stored;  // of a resumed session
  // Keeps with the session what the user has allowed for all of it, one action at a time: the whole state
  // each time. Empty: it is not kept.
  std::function<void(const PermissionState&)> store;
  // The user's hook for permission requests: it may answer in place of a person. Empty: there is none.
  std::function<std::optional<HookPermissionAnswer>(const ToolCall&, std::string_view title)> hook;
  // What a hook has said of the call before: it may run as far as no rule is against it, or a person is to be
  // asked. Empty: nothing.
  std::function<std::optional<RuleAction>(const ToolCall&)> advice;
  // The safety review, which in auto mode comes before any question. Empty: there is none.
  std::function<Result<ReviewVerdict>(const ToolCall&, const permissions::ReviewEvidence&)> review;
  // The command that runs under an id of the shell tool. Empty: nobody knows.
  std::function<std::optional<std::string>(std::string_view sessionId)> runningCommand;
  // Puts the question to whoever answers for this session. Empty: nobody does.
  std::function<Result<ApprovalDecision>(const ApprovalRequest&, const ToolCall&)> ask;
};

class SessionPermissions {
 public:
  explicit SessionPermissions(PermissionSetup setup);

  // For every call but those of write_file and edit_file. Blocks while somebody is asked. Errors: those of
  // `ask`, such as Cancelled.
  // `receiver`: the command that the call types into, where it is not one of the session's own.
  Result<PermissionDecision> decideCall(const ToolCall& call, PermissionMode mode,
                                        const std::string* receiver = nullptr);
  // For a file change that fileMutation::prepare() has made.
  Result<PermissionDecision> decideMutation(const ToolCall& call, const PreparedFileMutation& prepared,
                                            PermissionMode mode);
  // For a call of a subagent that this session's agent would allow: whether it may make the call itself.
  // `request` is what the subagent asked.
  Result<PermissionDecision> decideForChild(const ToolCall& call, const ApprovalRequest& request,
                                            PermissionMode mode);

  // Whether the rules refuse every call of the tool, so that it need not be offered.
  bool neverAllows(std::string_view toolName, PermissionMode mode) const;
  // Whether an instruction file may be read; nobody is asked.
  bool mayReadInstructions(std::string_view path, PermissionMode mode);

  // The files whose content a search may show: those that no rule denies to it or to read_file. Empty: all.
  // From any thread, as long as this object lives.
  std::function<bool(std::string_view path)> searchFilter(PermissionMode mode) const;

  // Grants end with this run. Those of an "always" are remembered before the decision is given.
  void remember(const SessionGrant& grant);
  std::vector<SessionGrant> grants() const;
  // Of the stored answers those that refuse: they hold for subagents, too.
  PermissionState refusals() const;

 private:
  struct Question;
  static PermissionSetup completed(PermissionSetup setup);
  bool allowsAll(PermissionMode mode) const { return mode == PermissionMode::fullAccess && !setup_.readOnly; }
  Result<PermissionDecision> judgeCall(const ToolCall& call, PermissionMode mode,
                                       const std::string* receiver);
  Result<PermissionDecision> judgeChange(const ToolCall& call, const ApprovedTarget& target,
                                         PermissionMode mode,
                                         const std::function<ApprovalRequest()>& describe,
                                         const std::function<permissions::ReviewEvidence()>& evidence);
  Result<PermissionDecision> settle(const Question& question, const ToolCall& call);
  Result<PermissionDecision> askPerson(const Question& question, const ToolCall& call,
                                       const PermissionDecision& otherwise, std::string_view problem);
  bool granted(const Question& question) const;
  std::optional<RuleAction> storedDecision(const permissions::ActionIdentity& action) const;
  void store(const permissions::ActionIdentity& action, std::string_view display);

  const PermissionSetup setup_;
  std::vector<std::string> writable_;  // the workspace and the added folders
  mutable std::mutex mutex_;           // guards grants_ and stored_
  std::vector<SessionGrant> grants_;
  PermissionState stored_;
  std::mutex asking_;  // one question at a time: its answer may settle the next one
};

}  // namespace tarv
