// Opens and closes the session that the client works in.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

RpcAnswer newSession(AcpServer& server, const json::Value& params);
// With its whole conversation sent again before the answer, or without.
RpcAnswer loadSession(AcpServer& server, const json::Value& params);
RpcAnswer resumeSession(AcpServer& server, const json::Value& params);

// For a prompt that names a stored session which is not attached.
std::expected<void, RpcError> attachStored(AcpServer& server, const std::string& id);

// Once the client knows the session: what it is to know besides.
void announceSession(AcpServer& server);

}  // namespace tarv::acp
