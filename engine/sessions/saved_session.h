// A session that is read without opening it: no lock is taken, so that another process may have it open.
#pragma once

#include "engine/sessions/history.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

struct SavedSession {
  LoadedLog log;
  LogSource source;
};
// InvalidArgument, NotFound, Corrupt, UnsupportedVersion, file errors.
Result<SavedSession> readSession(SessionStore& store, const std::string& id);

// Everything that was said since the session began, also what a compaction has replaced: its summary follows
// those turns. `damaged` tells whether something is missing. `stopped`: no process has the session open, so
// that an open turn was cut off.
struct WholeHistory {
  std::vector<ConversationFrame> frames;
  bool damaged = false;
};
Result<WholeHistory> readWholeHistory(const LogSource& source, bool stopped);

}  // namespace tarv::sessions
