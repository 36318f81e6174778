#include "engine/acp/options/session_settings.h"

namespace tarv::acp {

// LATER: what the session ran with last, and the words for what is missing.
std::expected<LoadedSettings, RpcError> settingsFor(AcpServer& server, const std::string& workspace,
                                                    const std::optional<SessionBinding>&) {
  RunRequest request = server.options;
  request.workspace = workspace;
  return TRY(run::loadCommandSettings(request));
}

std::expected<void, RpcError> checkSignIn(AcpSession& session) {
  if (session.settings.missingCredential)
    return refuse(rpc::invalidRequest, *session.settings.missingCredential);
  return {};
}

}  // namespace tarv::acp
