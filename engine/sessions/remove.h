// Deletes a session for good: its conversation, its subagents, and what tools have kept for it.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

// Answers how many subagents went with it. NotFound (also for a subagent's), Busy when a tarv has it open,
// file errors. A crash leaves the session whole or takes all of it out of the lists.
Result<std::uint64_t> removeSession(SessionStore& store, const std::string& id);

}  // namespace tarv::sessions
