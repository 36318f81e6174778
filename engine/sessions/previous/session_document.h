// Sessions that are one JSON document: session.json of the oldest versions, and what a log of later ones
// holds where its session was written anew.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Replaces all that the document tells about. Permissions that can't be read are dropped.
// InvalidSessionFormat.
Result<> readSessionDocument(std::string_view text, PreviousSession& session);

// Adds a turn to the session, or a summary of all that it has.
void addFrame(PreviousSession& session, ConversationFrame frame, std::int64_t timeMs);

// Notes when there are some that can't be read.
void takePermissions(Result<PermissionState> permissions, PreviousSession& session);

}  // namespace tarv::sessions
