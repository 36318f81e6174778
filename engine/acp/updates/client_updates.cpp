/*
 * Wraps an update in a session/update notification for its session and writes it out; the message
 * id goes unused.
 */
#include "engine/acp/updates/client_updates.h"

#include "engine/acp/updates/update_texts.h"

namespace tarv::acp {

Result<> ClientUpdates::send(std::string_view update, std::string_view) {
  return writeRpcMessage(output_, RpcNotification{"session/update", updateParams(sessionId_, update)});
}

}  // namespace tarv::acp
