// Has the client carry out one of its tools.
#pragma once

#include "engine/acp/server.h"
#include "engine/conversation/tool_output.h"

namespace tarv::acp {

// Waits for the client. What went wrong there is an output, for the model. Errors: Cancelled.
Result<ToolOutput> callHostTool(AcpServer& server, const ToolCall& call, const CancelToken& cancel);

}  // namespace tarv::acp
