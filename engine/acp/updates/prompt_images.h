// The images that come with a prompt.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// Whether the model takes them, and whether they are what they say. Keeps them in the session.
std::expected<void, RpcError> takePromptImages(PromptContext& context, ParsedPrompt& prompt);

}  // namespace tarv::acp
