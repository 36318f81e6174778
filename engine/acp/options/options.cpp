#include "engine/acp/options/options.h"

namespace tarv::acp {

// LATER: all of them.
void writeSessionOptions(json::JsonWriter&, AcpServer&) {}

RpcAnswer setConfigOption(AcpServer&, const json::Value&) {
  return refuse(rpc::methodNotFound, "Method not found");
}

RpcAnswer setMode(AcpServer&, const json::Value&) {
  return refuse(rpc::methodNotFound, "Method not found");
}

void deliverConfigUpdate(AcpServer&) {}

}  // namespace tarv::acp
