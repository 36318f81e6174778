// Files of sessions that earlier versions have kept in "session-files" of the engine's home.
#pragma once

#include "engine/sessions/session.h"

namespace tarv::sessions {

// Brings those of the session into it, and then deletes them there. What can't be had stays.
void adoptHomeFiles(const SessionStore& store, Session& session);

}  // namespace tarv::sessions
