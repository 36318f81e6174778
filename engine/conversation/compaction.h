// Where a compaction has cut a session's history, and the summary that stands for what it removed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace tarv {

struct CompactionState {
  std::string summary;
  std::uint64_t removedTurns = 0;
  std::uint64_t compactionCount = 0;
  // The first turn that stays; of it only what follows these many steps and steering texts.
  std::optional<std::uint64_t> keepFromTurn;
  std::uint64_t keepSteps = 0;
  std::uint64_t keepSteering = 0;

  bool operator==(const CompactionState&) const = default;
};

}  // namespace tarv
