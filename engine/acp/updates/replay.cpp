#include "engine/acp/updates/replay.h"

namespace tarv::acp {

// LATER: nothing is replayed yet.
Result<> replayHistory(AcpServer&) {
  return {};
}

// LATER: history pages.
RpcAnswer answerHistoryPage(AcpServer&, const json::Value&) {
  return refuse(rpc::methodNotFound, "Method not found");
}

}  // namespace tarv::acp
