// tarv ask: one request without an interactive session.
#pragma once

#include "engine/commands/ask_options.h"
#include "engine/commands/ask_result.h"

namespace tarv {

Result<int> runAsk(const CommandCall& call);

namespace ask {

// Answers one request, also for other commands than `ask`. The user has been told what went wrong.
Result<AskResult> answer(const CommandCall& call, const AskOptions& options);

}  // namespace ask

}  // namespace tarv
