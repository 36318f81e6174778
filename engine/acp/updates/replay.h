// The stored conversation, sent to the client as it once came.
#pragma once

#include "engine/acp/server.h"
#include "engine/acp/updates/history_page.h"

namespace tarv::acp {

// What the answer to `session/load` says of it.
struct ReplayedHistory {
  bool paged = false;  // only its newest page was sent, or the log is damaged
  std::optional<HistoryCursor> cursor;
  bool damaged = false;

  // The member `_meta`; nothing when there is nothing to say. `streams`: the client will hear of each step.
  void write(json::JsonWriter& out, bool streams = false) const;
};

// For `session/load`, before its answer: the attached session's history, or its newest page alone where the
// client asks for "historyPages".
Result<ReplayedHistory> replayHistory(AcpServer& server, const json::Value& params);

// `_tarv/session/history`: one page of it.
RpcAnswer answerHistoryPage(AcpServer& server, const json::Value& params);

// Tells what the user wrote before tarv stopped, and no turn has taken in.
void tellUndelivered(AcpServer& server);

}  // namespace tarv::acp
