// Asks which team model requests are billed to.
#pragma once

#include <vector>

#include "engine/auth/sign_in/teams.h"
#include "engine/base/cancel.h"
#include "engine/commands/command.h"

namespace tarv {

// `present` is offered first. Without a question: the only team, the first usable one where nobody can
// answer, and null when there is none. Errors: InvalidTeamSelection (the input ended without an answer),
// Cancelled.
Result<const GatewayTeam*> promptForTeam(const CommandCall& call, const std::vector<GatewayTeam>& teams,
                                         const CancelToken& cancel, const GatewayTeam* present = nullptr);

}  // namespace tarv
