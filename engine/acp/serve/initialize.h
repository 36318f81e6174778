// The client's first request.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// Also finds out whether a session could begin: people read what is wrong before they write a prompt.
RpcAnswer initialize(AcpServer& server, const json::Value& params);

}  // namespace tarv::acp
