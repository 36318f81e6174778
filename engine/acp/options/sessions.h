// The client's list of sessions, and their titles.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// `session/list` and `_tarv/session/rename`.
RpcAnswer listSessions(AcpServer& server, const json::Value& params);
RpcAnswer renameSession(AcpServer& server, const json::Value& params);

// At the end of a prompt, before its answer: the session's title and how full its context is, if that is
// news.
void tellTitleAndUsage(PromptContext& context);

}  // namespace tarv::acp
