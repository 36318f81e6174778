// What a session's log says about the session as a whole, read from its first line and its last records.
#pragma once

#include "engine/base/files.h"
#include "engine/sessions/log_state.h"

namespace tarv::sessions {

struct LoadedLog {
  SessionCreated created;
  std::uint64_t createdMs = 0;
  std::uint64_t updatedMs = 0;  // latest message of the user, the model or a steering one
  SessionLogState state;
  std::uint64_t snapshotEnd = 0;  // offset just past the newest snapshot; 0 without one
};

// Reads up to `length`, which follows a line feed (completeLength). Costs as much as the records after the
// newest snapshot. Corrupt when the first line or one after that snapshot is damaged.
Result<LoadedLog> loadSessionLog(const fs::File& log, std::uint64_t length);

}  // namespace tarv::sessions
