// Prompts that are commands: "/compact", "/rename ..." and the rest.
#pragma once

#include "engine/acp/prompt.h"

namespace tarv::acp {

// The command's text, when the prompt is nothing else. `params` are those of `session/prompt`.
std::optional<std::string> findCommand(const AcpServer& server, const json::Value& params);

// On the prompt's thread.
PromptOutcome runCommand(PromptContext& context, const std::string& command);

// Tells the client which commands there are.
void announceCommands(AcpServer& server);

}  // namespace tarv::acp
