// The conversation of a session as it goes on: what the latest compaction left of it, and the turns since.
#pragma once

#include "engine/sessions/history_slice.h"
#include "engine/sessions/replay.h"

namespace tarv::sessions {

struct LoadedSession;

// What is damaged is left out: see ReplaySink. File errors.
Result<std::vector<ConversationFrame>> readHistory(const LogSource& source, const SessionLogState& state,
                                                   std::optional<CutOffTurn>* cutOff = nullptr,
                                                   std::vector<std::string>* damagedTurns = nullptr);

// The data of a compaction's record: the summary takes the place of what comes before `from` in the history
// as it would be read now, with the open turn last. Errors: those of readHistory.
Result<std::string> writeCompaction(const LogSource& source, const SessionLogState& state,
                                    const CompactedSummary& summary, const HistoryPosition& from);

// What the data of a compaction says to whoever reads on. BadBody.
Result<CompactedSummary> readSummary(std::string_view data);

// Where the last turn before `end` begins, with the ones before it that it only goes on with. Nothing when
// there is none. Corrupt when the log is damaged there.
Result<std::optional<LogPosition>> previousTurn(const LogSource& source, std::uint64_t end);

Result<LoadedSession> loadSession(const LogSource& source, const SessionLogState& state);

// The texts that compactions saved, as the log's state refers to them: name to blob.
Result<std::map<std::string, std::string>> readSavedNames(const fs::Folder& blobs,
                                                          std::string_view reference);

}  // namespace tarv::sessions
