// What session.json of the previous format says about the session.
#pragma once

#include "engine/base/json/json_document.h"
#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Whether the text is of the kind that leaves the conversation to events.jsonl.
bool isPreviousMetadata(const json::Field& metadata);

// Fills in everything but the conversation and the permissions. False with the reason: "has no valid model".
bool readPreviousMetadata(const json::Field& metadata, PreviousSession& session, std::string& reason);

}  // namespace tarv::sessions
