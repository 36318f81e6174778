// The standing instructions to the model.
#pragma once

#include <string>
#include <string_view>

namespace tarv::prompts {

// For runs in a terminal.
std::string_view systemPrompt();
// For conversations that a client application shows.
std::string clientSystemPrompt();

}  // namespace tarv::prompts
