/*
 * Compares a request's sessionId with the open session, and refuses with invalidParams if none is
 * open, the id is empty or it names another.
 */
#include "engine/acp/server.h"

namespace tarv::acp {

std::expected<void, RpcError> checkSession(const AcpServer& server, const json::Value& params) {
  if (!server.session) return refuse(rpc::invalidParams, "No active session");
  const std::string_view id = json::textMember(params, "sessionId");
  if (id.empty()) return refuse(rpc::invalidParams, "Missing sessionId");
  if (id != server.session->id()) return refuse(rpc::invalidParams, "Session is not active");
  return {};
}

}  // namespace tarv::acp
