// The log of a copied session: the records of another one, then some of its own.
#pragma once

#include "engine/sessions/log_load.h"

namespace tarv::sessions {

struct CopiedRecords {
  std::string lines;      // all but the first
  SessionLogState state;  // what they say in sum, with the subagents of the source
  std::uint64_t lastSeq = 1;
  std::uint64_t lastMs = 0;
};

// Where copying ends: before a turn begins, or before the first record that was written later.
struct CopyEnd {
  std::optional<std::uint64_t> turn;
  std::uint64_t timeMs = UINT64_MAX;
};

// As they stand in the log, so that they refer to each other as before. What is damaged is left out, and the
// rest numbered anew. Errors: those of files.
Result<CopiedRecords> copyRecords(const fs::File& log, const LoadedLog& source, const CopyEnd& end);

// The whole log. `created` gets to know where the source's records end.
Result<std::string> writeCopiedLog(const CopiedRecords& copied, unsigned version, SessionCreated created,
                                   const std::vector<LogRecord>& own);

}  // namespace tarv::sessions
