#include "engine/acp/options/steer.h"

namespace tarv::acp {

// LATER: steering.
SteerFate steer(AcpServer& server, const RpcRequest& request) {
  const RpcError busy(rpc::invalidRequest, "Prompt already in progress");
  (void)writeRpcMessage(server.output, RpcRefusal{request.id, busy});
  return SteerFate::settled;
}

}  // namespace tarv::acp
