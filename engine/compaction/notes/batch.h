// The turns that one request for notes is about, with what the earlier compactions know.
#pragma once

#include "engine/compaction/notes/records.h"
#include "engine/compaction/notes/reply.h"
#include "engine/compaction/notes/rule_candidates.h"

namespace tarv::compaction {

struct Batch {
  State earlier;
  std::optional<Ledger> ledger;  // the earlier compaction, to be summarised; of the first batch only
  std::vector<TurnWork> turns;   // the one in progress last
  std::vector<RuleCandidate> rules;
  bool saved = false;  // turns and tool calls can be read again

  bool turnRuns() const { return !turns.empty() && turns.back().number == 0; }
  NotesScope scope() const;
};

}  // namespace tarv::compaction
