// Reads the content of a `session/prompt`.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// The images get numbers from `firstImage` on. Errors: InvalidPromptImage, UnsupportedPromptImage,
// ImageTooLarge.
Result<ParsedPrompt> parsePrompt(const json::Value& params, std::uint64_t firstImage);

// The local path behind a `file:` address; nothing for any other.
std::optional<std::string> fileUriToPath(std::string_view uri);

}  // namespace tarv::acp
