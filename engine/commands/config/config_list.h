// `tarv config list` and `get`.
#pragma once

#include "engine/commands/config/config_args.h"

namespace tarv::config_cli {

// Answers the exit status.
Result<int> showSettings(const CommandCall& call, const ConfigArgs& args);

}  // namespace tarv::config_cli
