// `tarv completion`: prints the script that teaches a shell to complete tarv's command lines.
#pragma once

#include "engine/commands/command.h"

namespace tarv::cli {

Result<int> runCompletion(const CommandCall& call);

}  // namespace tarv::cli
