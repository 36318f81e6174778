// Sessions of the time before events.jsonl held the conversation event by event.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Either a log that authority.json vouches for, or everything in session.json. UnsupportedSessionSchema,
// InvalidSessionFormat ..., file errors. With `recover` the conversation ends before what makes no sense.
Result<> readOlderForm(const fs::Folder& folder, PreviousSession& session, bool recover);

}  // namespace tarv::sessions
