// What the client asks its user for the agent.
#pragma once

#include "engine/acp/server.h"
#include "engine/conversation/approval.h"
#include "engine/conversation/question.h"

namespace tarv::acp {

// Whether a call may run. A client that gives no usable answer refuses. Errors: those of ClientRequests::ask.
Result<ApprovalDecision> requestPermission(AcpServer& server, const ApprovalRequest& request,
                                           const ToolCall& call, std::span<const ToolDef> tools,
                                           const CancelToken& cancel);

// One after the other. Clients see each as a request for permission whose options are the answers.
Result<AskAnswers> askQuestions(AcpServer& server, const std::vector<AskQuestion>& questions,
                                const CancelToken& cancel);

}  // namespace tarv::acp
