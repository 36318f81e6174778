// The pickers of a session: provider, model, mode, effort and speed.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// The members `modes` and `configOptions` of an answer that opens a session.
void writeSessionOptions(json::JsonWriter& out, AcpServer& server);

// `session/set_config_option` and `session/set_mode`. The mode may change while a prompt runs.
RpcAnswer setConfigOption(AcpServer& server, const json::Value& params);
RpcAnswer setMode(AcpServer& server, const json::Value& params);

// After each request, while no prompt runs: tells the client when its pickers have changed meanwhile.
void deliverConfigUpdate(AcpServer& server);

}  // namespace tarv::acp
