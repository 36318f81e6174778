// `tarv login`: signs in to a provider, or takes an API key for it.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runLogin(const CommandCall& call);

}  // namespace tarv
