// A new session with all turns of another one that have ended, its subagents and its files. The other session
// may be in use: it is only read.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

struct SessionCopy {
  std::string id;
  std::string workspace;
  std::uint64_t turns = 0;
  std::uint64_t agents = 0;               // subagents
  bool filesComplete = true;              // what tools have written could be copied, too
  std::vector<std::string> damagedTurns;  // the prompts of those that lack something
  bool permissionsDropped = false;        // they could not be read
};

// What it is called after: "<title> (fork)". Errors of both: NotFound (also for a subagent's), Corrupt,
// UnsupportedVersion, file errors.
Result<SessionCopy> forkSession(const std::shared_ptr<SessionStore>& store, const std::string& id);

// The same title, and a log without damage. InvalidForkPoint when no turn has ended; SessionRecoveryNotNeeded
// for a session of the previous format that can be read.
Result<SessionCopy> recoverSession(const std::shared_ptr<SessionStore>& store, const std::string& id);

}  // namespace tarv::sessions
