// The question that is put to a person before a call runs.
#pragma once

#include <string_view>

#include "engine/conversation/approval.h"
#include "engine/permissions/call_subject.h"

namespace tarv {

struct PreparedFileMutation;

namespace permissions {

// Without the scopes: they are the caller's.
ApprovalRequest describeApproval(const ToolCall& call, const ToolDef* tool, const CallSubject& subject);
ApprovalRequest describeApproval(const PreparedFileMutation& prepared, std::string_view workspace);

}  // namespace permissions
}  // namespace tarv
