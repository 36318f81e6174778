// The events.jsonl of sessions that also have authority.json: each line changes a part of the session, or
// writes all of it anew.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Up to where the last whole write of the session ended. Errors of files; InvalidSessionFormat and others
// when the log makes no sense.
Result<> readGenerationLog(const fs::Folder& folder, PreviousSession& session);

}  // namespace tarv::sessions
