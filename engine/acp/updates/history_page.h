// Pages of a stored conversation, newest first: what a client shows at once, and what it fetches as the user
// scrolls up.
#pragma once

#include "engine/acp/updates/tool_view.h"
#include "engine/sessions/log_state.h"
#include "engine/sessions/session.h"

namespace tarv::acp {

// Where the next older page ends. The client keeps it and sends it back.
struct HistoryCursor {
  sessions::LogPosition turn;       // the oldest that the page before it touched
  std::uint64_t part = 0;           // that many of its first updates are still owed
  sessions::LogPosition last = {};  // the last record of the history when paging began

  void write(json::JsonWriter& out) const;
  // Nothing for what write() doesn't make.
  static std::optional<HistoryCursor> read(const json::Value& value);
};

struct HistoryPage {
  std::vector<std::string> updates;  // oldest first
  std::optional<HistoryCursor> cursor;
  bool damaged = false;
  bool continues = false;  // the last message goes on in the newer page

  // Calls that read a result which an older turn has saved: their titles can't name it yet.
  struct OpenCall {
    std::size_t index = 0;  // of its update
    std::string handle;
    ToolCall call;
  };
  std::vector<OpenCall> openCalls;
};

class HistoryPager {
 public:
  HistoryPager(sessions::LogSource source, ToolViewer::Setup tools)
      : source_(std::move(source)), tools_(std::move(tools)) {}

  HistoryPage newest();
  // Damaged when the cursor doesn't fit the log any more.
  HistoryPage before(const HistoryCursor& cursor);
  // Looks for what the open calls of a page read, in all turns before it, and puts their updates right.
  void nameOpenCalls(HistoryPage& page);

 private:
  struct Turn;
  // Up to `limit` updates, and those that came with the last of them.
  Turn replay(sessions::LogPosition at, std::uint64_t end, std::size_t limit = SIZE_MAX);
  HistoryPage collect(std::vector<Turn> turns, std::uint64_t end, sessions::LogPosition last);
  HistoryPage join(std::vector<Turn> turns) const;
  bool nameCall(HistoryPage& page, const HistoryPage::OpenCall& open, const ToolViewer::Labels& labels) const;

  const sessions::LogSource source_;
  const ToolViewer::Setup tools_;
};

}  // namespace tarv::acp
