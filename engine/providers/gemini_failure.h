// What a refusal of Google's means for the user, and what to do about it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/reply.h"

namespace tarv::gemini {

// Takes the refusal as it was read, its message being the masked body, and puts the advice in its place.
// `plan`: the request went out with a Google sign-in, not with a key.
void describeRefusal(ProviderFailure& refusal, bool plan);

// The plan's allowance is used up, known from an earlier request.
ProviderFailure planUsedUp(std::optional<std::uint64_t> resetAfterSeconds);

}  // namespace tarv::gemini
