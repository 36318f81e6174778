// Which subagents' work has ended without its parent having heard of it: tarv stopped in between.
#pragma once

#include "engine/sessions/child_data.h"
#include "engine/sessions/journal.h"

namespace tarv::sessions {

struct OwedReport {
  std::string child;
  std::string workId;
  ChildOutcome outcome = ChildOutcome::ok;
  CloseRecord end;
};

struct OwedReports {
  std::vector<OwedReport> reports;  // the oldest first
  // From where the next search need only begin: nothing before it is open or owed.
  std::optional<LogPosition> from;
};

// Reads the log of the parent's session. Errors: Corrupt, also when `from` is no place of this log.
Result<OwedReports> findOwedReports(const LogSource& source, std::optional<LogPosition> from);

}  // namespace tarv::sessions
