// A request for notes that holds the turns as text, cut until it fits.
#pragma once

#include "engine/compaction/notes/instructions.h"

namespace tarv::compaction {

// What the first notes have left out and are asked for again.
struct FollowUp {
  std::vector<const TurnWork*> missing;
  bool earlierMissing = false;
  const Notes& first;
};

std::string writeOutRequest(const Batch& batch, std::string_view system, std::uint64_t tokenLimit,
                            const FollowUp* followUp = nullptr);

}  // namespace tarv::compaction
