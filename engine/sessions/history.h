// The conversation of a session as it goes on: what the latest compaction left of it, and the turns since.
#pragma once

#include "engine/conversation/compaction.h"
#include "engine/sessions/replay.h"

namespace tarv::sessions {

struct LoadedSession;

// InvalidSessionFormat, InvalidConversationFrame, file errors.
Result<std::vector<ConversationFrame>> readHistory(const LogSource& source, const SessionLogState& state);

Result<LoadedSession> loadSession(const LogSource& source, const SessionLogState& state);

// The texts that compactions saved, as the log's state refers to them: name to blob.
Result<std::map<std::string, std::string>> readSavedNames(const fs::Folder& blobs,
                                                          std::string_view reference);

}  // namespace tarv::sessions
