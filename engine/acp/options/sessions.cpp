#include "engine/acp/options/sessions.h"

namespace tarv::acp {

// LATER: all of them.
RpcAnswer listSessions(AcpServer&, const json::Value&) {
  return refuse(rpc::methodNotFound, "Method not found");
}

RpcAnswer renameSession(AcpServer&, const json::Value&) {
  return refuse(rpc::methodNotFound, "Method not found");
}

}  // namespace tarv::acp
