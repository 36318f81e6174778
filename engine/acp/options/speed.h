// Fast and ultrafast mode: lanes that only some models have. At most one of them is on.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

enum class Speed : std::uint8_t { fast, ultrafast };

bool offersSpeed(Speed speed, const ModelRef& model, const ModelCapabilities& capabilities);

// Nothing, where the model has the lane.
std::expected<void, RpcError> checkSpeed(Speed speed, const ModelRef& model,
                                         const ModelCapabilities& capabilities);

// After another model was chosen.
void dropUnsupportedSpeeds(SessionBinding& binding, const ModelCapabilities& capabilities);

// Saved settings may ask for a lane that the session's model hasn't: the session works without it. What to
// tell the user then.
std::optional<std::string> leaveUnsupportedSpeed(AcpServer& server);

}  // namespace tarv::acp
