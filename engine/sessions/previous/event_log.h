// Puts the conversation of a previous session together from its events.jsonl.
#pragma once

#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// Errors of files. InvalidSessionFormat with the reason: "events.jsonl line 7 is out of order"; with
// `recover`, the conversation up to there. A turn that the log leaves open was cut off with the tarv that ran
// it.
Result<std::vector<PreviousEntry>> readEventLog(const fs::File& log, bool recover, std::string& reason);

}  // namespace tarv::sessions
