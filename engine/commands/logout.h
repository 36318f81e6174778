// `tarv logout`: takes a sign-in off this machine, and has its provider revoke the tokens.
#pragma once

#include "engine/commands/command.h"

namespace tarv {

Result<int> runLogout(const CommandCall& call);

}  // namespace tarv
