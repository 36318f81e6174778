// The user's hooks hear of what the client changes in its session, and may refuse it.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

struct SettingChange {
  std::string_view source;  // "permissions", "settings", "effort": what matchers are held against
  std::string_view key;
  std::string_view before;
  std::string_view after;
};
std::expected<void, RpcError> askHooks(AcpServer& server, const SettingChange& change);

// Before another model is chosen, and once it is.
std::expected<void, RpcError> askModelHooks(AcpServer& server, std::string_view before,
                                            std::string_view after);
void tellModelHooks(AcpServer& server, std::string_view before, std::string_view after);

}  // namespace tarv::acp
