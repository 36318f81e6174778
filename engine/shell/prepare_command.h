// A command of the model's as the user's shell runs it.
#pragma once

#include "engine/shell/launch.h"
#include "engine/shell/sessions.h"

namespace tarv::shell {

// What the call's permission says of the command holds. Errors: those of defaultChoice and commandLine.
Result<StartRequest> prepareCommand(const ToolContext& context, const std::string& command,
                                    std::string folder, std::optional<CommandProfile> profile);

}  // namespace tarv::shell
