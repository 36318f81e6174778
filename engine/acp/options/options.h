// The pickers of a session: provider, model, mode, effort and speed.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// The members `configOptions` and `modes` of an answer that opens a session. A client that isn't told of
// changes later gets the lists of models that arrive within two seconds.
void writeSessionOptions(json::JsonWriter& out, AcpServer& server);

// The array of `configOptions`, as the session stands.
std::string configOptions(const AcpServer& server);

// `session/set_config_option` and `session/set_mode`. The mode may change while a prompt runs.
RpcAnswer setConfigOption(AcpServer& server, const json::Value& params);
RpcAnswer setMode(AcpServer& server, const json::Value& params);
// Of `session/set_config_option`: whether it changes nothing but the mode.
bool isModeChange(const json::Value& params);

// While no prompt runs, after each request and as long as `pickers.awaited` holds: tells the client when its
// pickers have changed.
void deliverConfigUpdate(AcpServer& server);

}  // namespace tarv::acp
