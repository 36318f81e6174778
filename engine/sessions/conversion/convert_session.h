// One session of the previous format as one of today, which nobody sees before it is published.
#pragma once

#include "engine/sessions/conversion/left_out.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/previous/previous_tree.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {

struct StagedSession {
  std::string id;
  std::string workspace;
  std::uint64_t turns = 0;
  std::uint64_t files = 0;
  std::vector<LeftOutFile> leftOut;
  bool permissionsDropped = false;  // only where that was allowed
};

// What the new session gets beside what the folder of the earlier one says.
struct StagingPlan {
  std::string id;
  std::optional<std::string> parent = {};
  std::optional<std::string> instructions = {};  // of a subagent
  std::vector<LogRecord> children = {};
  std::vector<LeftOutFile> leftOut = {};
  PreviousOpening opening = PreviousOpening::whole;
  std::function<void()> onProgress = {};
};

// Written whole and flushed, or not there at all. InvalidSessionFormat comes with the reason as a clause.
Result<StagedSession> stageSession(const std::shared_ptr<SessionStore>& store, const fs::Folder& previous,
                                   const HeldPrevious& held, StagingPlan plan, std::string& reason);

}  // namespace tarv::sessions
