// What a session keeps beside its conversation, as JSON texts: the model choice, the permissions, the tokens
// used.
#pragma once

#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/conversation/permission.h"
#include "engine/conversation/provider.h"
#include "engine/conversation/turn_events.h"
#include "engine/conversation/usage.h"

namespace tarv::sessions {

std::optional<digest::Bytes32> digestFromHex(std::string_view text);

// "gateway", or an object with the name and the digest of a custom connection. WriteFailed without a digest.
Result<json::Value> providerToJson(const ProviderRef& provider);
Result<ProviderRef> providerFromJson(const json::Value& value);

struct StoredBinding {
  SessionBinding binding;
  std::optional<std::string> instructions;  // of a subagent's session
};
Result<std::string> writeBinding(const SessionBinding& binding,
                                 const std::optional<std::string>& instructions = std::nullopt);
// InvalidSessionFormat for another shape, InvalidDurableField for values that can't be used.
Result<StoredBinding> parseBinding(std::string_view text);

// InvalidPermissionState, PermissionStateTooLarge.
Result<std::string> writePermissions(const PermissionState& state);
Result<PermissionState> parsePermissions(std::string_view text);

std::optional<TokenUsage> parseUsage(std::string_view text);

// How a model call that is tried again stands, as logs, results and clients hold it.
std::string writeRecoveryState(const ModelRecovery& recovery);

}  // namespace tarv::sessions
