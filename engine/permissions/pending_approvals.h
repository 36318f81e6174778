// Requests of subagents that wait for a word from the agent that started them. The subagent's thread waits in
// ask(), the parent answers from its own.
#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/cancel.h"
#include "engine/conversation/approval.h"
#include "engine/conversation/tool.h"
#include "engine/permissions/decision.h"

namespace tarv {

class PendingApprovals {
 public:
  struct Entry {
    std::uint64_t id = 0;
    std::string agent;
    ApprovalRequest request;
    ToolCall call;
  };

  // `announce` tells the parent that something waits; without it, the parent has to look. Must not call back.
  explicit PendingApprovals(std::function<void(const Entry&)> announce = {})
      : announce_(std::move(announce)) {}

  // The answer; refused where 64 requests wait already or nobody will answer any more. Errors: Cancelled.
  Result<ApprovalDecision> ask(std::string_view agent, const ApprovalRequest& request, const ToolCall& call,
                               const CancelToken& cancel);

  // The oldest request of the subagent.
  std::optional<Entry> waiting(std::string_view agent) const;
  bool anyWaiting() const;
  // False: it does not wait any more.
  bool settle(std::uint64_t id, ApprovalDecision answer);
  void refuseAll(std::string_view reason);
  // Refuses all that wait and all that come.
  void close();

 private:
  struct Slot {
    Entry entry;
    CancelSource done;  // by an answer, or by the subagent's own cancel
    std::optional<ApprovalDecision> answer;
  };

  const std::function<void(const Entry&)> announce_;
  mutable std::mutex mutex_;
  std::list<Slot> slots_;
  std::uint64_t lastId_ = 0;
  bool closed_ = false;
};

namespace permissions {

// The parent's own right to make the call: nobody can allow more than he may. It may ask the user.
using ParentCheck = std::function<Result<PermissionDecision>(const PendingApprovals::Entry&)>;

// Answers the subagent and tells the parent what has become of its word.
std::string approveChild(PendingApprovals& approvals, std::string_view agent, const ParentCheck& check);
std::string refuseChild(PendingApprovals& approvals, std::string_view agent, std::string reason);

}  // namespace permissions
}  // namespace tarv
