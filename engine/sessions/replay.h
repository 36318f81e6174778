// Rebuilds the turns of a session from its log, one after another, in memory that doesn't grow with the log.
#pragma once

#include <functional>

#include "engine/conversation/frame.h"
#include "engine/conversation/recovery.h"
#include "engine/sessions/journal.h"

namespace tarv::sessions {

// A crash or a closed window ended the last turn. The next one may go on with it.
struct CutOffTurn {
  unsigned crashes = 0;                        // that the user's prompt has met so far
  std::optional<RetryStatusSnapshot> retries;  // of the model call that was tried again just then

  bool operator==(const CutOffTurn&) const = default;
};

struct ReplaySink {
  // A finished turn, with its number. An error ends the replay.
  std::function<Result<>(ConversationFrame frame, std::uint64_t turn)> turn;
  // The data of a compaction, after the turns that came before it. May be empty.
  std::function<Result<>(std::string_view data)> compacted;
  // Set when the log is damaged. What can be read is delivered all the same.
  bool* damaged = nullptr;
  std::vector<std::string>* damagedTurns = nullptr;  // gets the prompts of turns that lack something
  std::optional<CutOffTurn>* cutOff = nullptr;
  bool endsOpenTurn = false;  // a last turn without an end is delivered, too, as cut off by a crash
};

// From `from`, which must not lie within a turn, up to the line that begins at `stopBefore`. A turn that a
// crash or a closed window ended is delivered as interrupted, or not at all when a later one went on with it;
// a turn that was started again is left out. Errors: those of the sink and of files.
Result<> replayLog(const LogSource& source, LogPosition from, const ReplaySink& sink,
                   std::optional<std::uint64_t> stopBefore = std::nullopt);

// The first position of a log.
inline constexpr LogPosition logStart{1, 0};

}  // namespace tarv::sessions
