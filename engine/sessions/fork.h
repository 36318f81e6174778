// A copy of a session that goes on by itself: all turns that have ended, with their files. The session may be
// in use; it is only read.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

struct ForkedSession {
  std::string id;
  std::string workspace;
  std::uint64_t turns = 0;
  bool filesComplete = true;  // what its commands have written could be copied, too
};
// SessionNotFound (also for a subagent's), Corrupt, UnsupportedVersion, file errors.
// LATER: its subagents are not copied.
Result<ForkedSession> forkSession(const std::shared_ptr<SessionStore>& store, const std::string& id);

}  // namespace tarv::sessions
