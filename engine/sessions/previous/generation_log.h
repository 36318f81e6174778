// The events.jsonl of sessions that also have authority.json: each line changes a part of the session, or
// writes all of it anew.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Up to where the last whole write of the session ended. Errors of files; InvalidSessionFormat and others
// when the log makes no sense: with `recover` it ends before the first such line, and nobody needs to have
// noted where it ended.
Result<> readGenerationLog(const fs::Folder& folder, PreviousSession& session, bool recover);

}  // namespace tarv::sessions
