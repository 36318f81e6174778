// What `tarv session` does with a session of the previous format, beside converting it.
#pragma once

#include "engine/sessions/copy.h"

namespace tarv::sessions {

// Whether something in its folder can't be read, so that only a recovery helps.
bool isPreviousDamaged(const SessionStore& store, const std::string& id);

// A new session with all that can be read of a damaged one, which stays as it is. NotFound,
// SessionRecoveryNotNeeded, InvalidSessionFormat, SessionBusy, file errors.
Result<SessionCopy> recoverPreviousSession(const std::shared_ptr<SessionStore>& store, const std::string& id);

// Deletes its folder and those of its subagents, whose number it answers. NotFound, Busy.
Result<std::uint64_t> removePreviousSession(const SessionStore& store, const std::string& id);

}  // namespace tarv::sessions
