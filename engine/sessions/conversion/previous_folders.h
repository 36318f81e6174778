// Sessions of the previous format: folders in "sessions" of the engine's home, beside the store of today.
#pragma once

#include "engine/sessions/index.h"
#include "engine/sessions/previous/previous_tree.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

enum class PreviousKind : std::uint8_t { none, session, subagent };
// An error when its files can't be looked at. `previous` is what SessionStore::previousStore gave.
Result<PreviousKind> classifyPrevious(const fs::Folder& previous, const std::string& id);

// Whether tarv has kept a session of the user's in that folder.
bool isPreviousSession(const SessionStore& store, const std::string& id);

// Like holdPreviousTree. Who can't be told of its subagents is held all the same: then `subagentsLost` says
// so.
Result<PreviousTree> holdWithSubagents(const fs::Folder& previous, const std::string& id, std::int64_t waitMs,
                                       bool& subagentsLost);

// Adds those that the store doesn't know to what a listing shows. `lost`: it knows them, but has no folder of
// them.
void addPreviousSessions(const SessionStore& store, SessionIndex& index,
                         const std::vector<std::string>& lost = {});

}  // namespace tarv::sessions
