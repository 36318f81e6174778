// What a session's log says about the session as a whole, read from its first line and its last records.
#pragma once

#include "engine/base/files/files.h"
#include "engine/sessions/log_state.h"

namespace tarv::sessions {

struct LoadedLog {
  SessionCreated created;
  std::uint64_t createdMs = 0;
  std::uint64_t updatedMs = 0;  // latest message of the user, the model or a steering one
  SessionLogState state;
  std::uint64_t snapshotEnd = 0;  // offset just past the newest snapshot; 0 without one
  std::uint64_t end = 0;          // where the log can be written on: the file may be longer
  unsigned version = 1;
};

// Costs as much as the records after the newest snapshot. What a crash, a full disk or a power failure has
// spoilt at the end is left out. Where a turn ended after it, only the damaged records are. Corrupt,
// UnsupportedVersion, file errors.
Result<LoadedLog> loadSessionLog(const fs::File& log);

}  // namespace tarv::sessions
