/*
 * Records at which event each step and steering message of a turn ended, and finds from that what
 * a summary covers. Calls follow the log: beginTurn, note after each event, endTurn. The numbers
 * must rise, because after() searches them by bisection.
 */
#include "engine/sessions/previous/compaction_points.h"

#include <algorithm>

namespace tarv::sessions {

// A step with calls ends with their last result. A reply without calls is one, too, as the next event shows.
void CompactionPoints::note(std::uint64_t seq, const TurnRecord& record, Kind kind) {
  Turn& turn = turns_.back();
  while (turn.steps.size() < record.steps.size()) {
    // A reply without calls is noticed only at a later event, so its step ends at the remembered
    // reply_ and not at `seq`.
    const bool earlierReply = record.steps[turn.steps.size()].calls.empty() &&
                              !(kind == Kind::wholeReply && turn.steps.size() + 1 == record.steps.size());
    turn.steps.push_back(earlierReply ? reply_ : seq);
  }
  turn.steering.resize(record.steering.size(), seq);
  if (kind != Kind::other) reply_ = seq;
}

CompactionPoints::Point CompactionPoints::after(std::uint64_t seq) {
  covered_ = std::max(covered_, seq);
  auto countOf = [&](const std::vector<std::uint64_t>& ends) {
    // Counts the ends up to and including covered_: for 5, 9, 14 and covered 9 it is 2.
    return static_cast<std::uint64_t>(std::ranges::upper_bound(ends, covered_) - ends.begin());
  };
  const auto turn = std::ranges::upper_bound(turns_, covered_, {}, &Turn::end);
  HistoryPosition from{.turn = static_cast<std::size_t>(turn - turns_.begin())};
  if (turn != turns_.end()) {
    from.steps = countOf(turn->steps);
    from.steering = countOf(turn->steering);
  }
  Point point{.turnsBefore = from.turn, .compactionCount = ++compactions_, .keptFrom = from};
  point.keptFrom.turn -= last_.turn;
  // Steps are counted from the last cut only within the same turn: from turn 2, step 3 to turn 2,
  // step 5 gives 0 and 2, but to turn 3, step 1 gives 1 and 1.
  if (point.keptFrom.turn == 0) {
    point.keptFrom.steps -= last_.steps;
    point.keptFrom.steering -= last_.steering;
  }
  last_ = from;
  return point;
}

}  // namespace tarv::sessions
