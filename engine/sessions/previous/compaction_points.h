// Where the history of a previous session goes on after a compaction. The log says up to which event the
// summary reaches; a session of today names the turn, and what of it stays.
#pragma once

#include "engine/sessions/history_slice.h"

namespace tarv::sessions {

class CompactionPoints {
 public:
  void beginTurn(std::uint64_t seq) { turns_.push_back({.begin = seq}); }
  // After each event of the turn, as it stands by then.
  enum class Kind : std::uint8_t { other, reply, wholeReply };  // a whole one is a step of its own
  void note(std::uint64_t seq, const TurnRecord& turn, Kind kind = Kind::other);
  void endTurn(std::uint64_t seq) { turns_.back().end = seq; }

  struct Point {
    std::uint64_t turnsBefore = 0;
    std::uint64_t compactionCount = 0;
    HistoryPosition keptFrom;  // counted from where the compaction before left off
  };
  // The next compaction, whose summary reaches through that event.
  Point after(std::uint64_t seq);

 private:
  // The events that ended its parts.
  struct Turn {
    std::uint64_t begin = 0;
    std::uint64_t end = 0;
    std::vector<std::uint64_t> steps;
    std::vector<std::uint64_t> steering;
  };

  std::vector<Turn> turns_;
  std::uint64_t reply_ = 0;  // the latest one of the model
  std::uint64_t covered_ = 0;
  std::uint64_t compactions_ = 0;
  HistoryPosition last_;  // of all turns
};

}  // namespace tarv::sessions
