// The conversation of a session as it goes on: what the latest compaction left of it, and the turns since.
#pragma once

#include "engine/sessions/replay.h"

namespace tarv::sessions {

struct LoadedSession;

// InvalidSessionFormat, InvalidConversationFrame, file errors.
Result<std::vector<ConversationFrame>> readHistory(const LogSource& source, const SessionLogState& state,
                                                   std::optional<CutOffTurn>* cutOff = nullptr);

struct HistoryPage {
  std::vector<ConversationFrame> turns;  // oldest first
  std::optional<std::uint64_t> earlier;  // where the page before this one ends; nothing when there is none
};
// The last `count` turns, or those before an earlier page. Costs as much as they do, however long the session
// is.
Result<HistoryPage> readHistoryPage(const LogSource& source, std::size_t count,
                                    std::optional<std::uint64_t> before = std::nullopt);

Result<LoadedSession> loadSession(const LogSource& source, const SessionLogState& state);

// The texts that compactions saved, as the log's state refers to them: name to blob.
Result<std::map<std::string, std::string>> readSavedNames(const fs::Folder& blobs,
                                                          std::string_view reference);

}  // namespace tarv::sessions
