// Sentences of the user that may set rules for the rest of the session. The model is asked which ones do.
#pragma once

#include "engine/compaction/notes/turn_work.h"

namespace tarv::compaction {

struct RuleCandidate {
  std::uint64_t turn = 0;  // 0: the turn in progress
  std::string text;
};

std::vector<RuleCandidate> findRuleCandidates(const std::vector<TurnWork>& turns,
                                              const std::vector<NoteEntry>& entries);

}  // namespace tarv::compaction
