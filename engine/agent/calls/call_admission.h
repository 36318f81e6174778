// Decides whether a tool call may run. Nothing runs that has not passed here.
#pragma once

#include <memory>
#include <set>

#include "engine/agent/calls/planned_call.h"
#include "engine/agent/turn/turn_host.h"
#include "engine/permissions/held_actions.h"
#include "engine/tools/mutation.h"

namespace tarv {

struct Admission {
  ToolPermit permit;
  std::unique_ptr<PreparedFileMutation> change;  // what permit.change points to
  std::optional<CallOutcome> answer;             // the call does not run: this has become of it
};

// Lives as long as its turn: what the user has refused is not asked again, nor is the safety review until it
// gives in.
class CallAdmission {
 public:
  explicit CallAdmission(const TurnHost& host) : host_(host) {}

  // May ask the user, and wait for the answer. Errors, which end the turn: Cancelled once it is,
  // NonInteractivePermissionRequired.
  Result<Admission> admit(const PlannedCall& call, const CancelToken& cancel);

 private:
  Result<Admission> admitChange(const ToolCall& call, const ToolDef& tool, const CancelToken& cancel);
  Result<PermissionDecision> decide(const ToolCall& call,
                                    const std::function<Result<PermissionDecision>()>& ask) const;
  Result<Admission> judge(const ToolCall& call, Result<PermissionDecision> decision,
                          const CancelToken& cancel);

  const TurnHost& host_;
  std::set<std::string> refusedChanges_;  // digests
  HeldActionList held_;
  unsigned hookRetries_ = 0;
};

}  // namespace tarv
