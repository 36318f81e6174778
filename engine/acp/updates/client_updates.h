// The updates of the session that the client works in, on their way to it.
#pragma once

#include "engine/acp/server.h"
#include "engine/acp/updates/update_sink.h"

namespace tarv::acp {

class ClientUpdates final : public UpdateSink {
 public:
  ClientUpdates(RpcOutput& output, std::string sessionId)
      : output_(output), sessionId_(std::move(sessionId)) {}
  explicit ClientUpdates(AcpServer& server) : ClientUpdates(server.output, server.session->id()) {}

  Result<> send(std::string_view update, std::string_view messageId = {}) override;

 private:
  RpcOutput& output_;
  const std::string sessionId_;
};

}  // namespace tarv::acp
