// `tarv slack`: manages the workspace's Slack bot.
#pragma once

#include "engine/commands/command.h"

namespace tarv::cli {

Result<int> runSlack(const CommandCall& call);

}  // namespace tarv::cli
