// Sessions that are one JSON document: session.json of the oldest versions, and what a log of later ones
// holds where its session was written anew.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Replaces all that the document tells about, but for turns of which it has only a summary. Answers the turn
// that was to go on. Permissions that can't be read are dropped. With `recover` the conversation ends before
// the first turn that makes no sense. InvalidSessionFormat; the conversation is then as it was.
Result<std::optional<InterruptedTurn>> readSessionDocument(std::string_view text, PreviousSession& session,
                                                           bool recover = false);

// Adds a turn to the session, or a summary of all that it has.
void addFrame(PreviousSession& session, ConversationFrame frame, std::int64_t timeMs);

// Gives images numbers that have none.
void numberImages(PreviousSession& session);

// Notes when there are some that can't be read.
void takePermissions(Result<PermissionState> permissions, PreviousSession& session);

}  // namespace tarv::sessions
