// Deletes a session for good: its conversation, its subagents, and what tools have kept for it.
#pragma once

#include "engine/sessions/log_load.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

// Answers how many subagents went with it. NotFound (also for a subagent's), Busy when a tarv has it open,
// file errors. A crash leaves the session whole or takes all of it out of the lists.
Result<std::uint64_t> removeSession(SessionStore& store, const std::string& id);

// Those of a session that is gone already; `log` is what it was. Answers how many went.
std::uint64_t removeSubagents(SessionStore& store, const std::string& id, const LoadedLog& log);

}  // namespace tarv::sessions
