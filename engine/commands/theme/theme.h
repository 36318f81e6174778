// `tarv theme`: lists the colour themes, tells of the one in use, checks theme files, and chooses a theme.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runTheme(const CommandCall& call);

}  // namespace tarv
