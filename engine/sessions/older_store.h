// Sessions that a tarv before this store has saved: folders directly in "sessions" of the engine's home.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

// LATER: they can't be read yet, so that nothing converts them.
bool isInOlderStore(const SessionStore& store, std::string_view id);
std::vector<std::string> olderSessions(const SessionStore& store);

}  // namespace tarv::sessions
