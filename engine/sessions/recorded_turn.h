// What of the open turn stands in the log already: each piece is written once, and a turn that was changed
// since is noticed.
#pragma once

#include "engine/sessions/turn_items.h"

namespace tarv::sessions {

// Steps whose calls all have results. The one after them is running.
std::size_t finishedSteps(const TurnRecord& turn);

class RecordedTurn {
 public:
  // The records of what is new in the turn, in the order in which it happened.
  items::Records takeNew(const UserInput& user, const TurnRecord& turn);
  // Whether the turn still begins with what was recorded.
  bool fits(const UserInput& user, const TurnRecord& turn) const;
  std::size_t steps() const { return steps_.size(); }

  // Marks beside the turn's own pieces.
  std::size_t captures = 0;
  bool closing = false;
  bool cancelMarked = false;

 private:
  // Check values of the pieces.
  std::optional<std::uint32_t> beginning_;
  std::vector<std::uint32_t> steps_;
  std::vector<std::uint32_t> steering_;
  std::vector<std::uint32_t> notes_;
  std::vector<std::uint32_t> calls_;
  std::vector<std::string> running_;  // ids of calls that were told to run
};

}  // namespace tarv::sessions
