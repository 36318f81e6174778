// The stored conversation, sent to the client as it once came.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// All of the attached session's history, for `session/load`.
Result<> replayHistory(AcpServer& server);

// `_tarv/session/history`: one page of it.
RpcAnswer answerHistoryPage(AcpServer& server, const json::Value& params);

}  // namespace tarv::acp
