// `tarv provider <name>`: which provider new chats use.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runProvider(const CommandCall& call);

}  // namespace tarv
