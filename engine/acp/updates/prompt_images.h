// The images that come with a prompt.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// Whether they are images. The session stores them once the turn begins (Session::storeImages).
std::expected<void, RpcError> takePromptImages(PromptContext& context, ParsedPrompt& prompt);

}  // namespace tarv::acp
