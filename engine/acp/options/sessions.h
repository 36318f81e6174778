// The client's list of sessions, and the titles that it gives them.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// `session/list` and `_tarv/session/rename`.
RpcAnswer listSessions(AcpServer& server, const json::Value& params);
RpcAnswer renameSession(AcpServer& server, const json::Value& params);

}  // namespace tarv::acp
