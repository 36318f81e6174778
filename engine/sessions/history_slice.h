// Cutting a history in the middle of a turn, as compactions do.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/base/error.h"
#include "engine/conversation/frame.h"

namespace tarv::sessions {

// Summaries are no turns and not counted.
struct HistoryPosition {
  std::size_t turn = 0;
  std::uint64_t steps = 0;     // of that turn, before the position
  std::uint64_t steering = 0;  // texts that came into it

  bool operator==(const HistoryPosition&) const = default;
};

// The turns between two positions, without summaries. A turn that is cut at its end has no answer and no
// summary of its work. InvalidContextHistoryStart when a position doesn't fit its turn.
Result<std::vector<ConversationFrame>> sliceHistory(std::span<const ConversationFrame> history,
                                                    const HistoryPosition& from,
                                                    const std::optional<HistoryPosition>& to = std::nullopt);

// How many texts had come into the turn when so many steps were done.
std::uint64_t steeringBefore(const TurnRecord& turn, std::uint64_t step);

}  // namespace tarv::sessions
