/*
 * Builds pages of a stored conversation by replaying its turns from the log into recorded updates.
 * newest() starts at the end of the log, before() at a cursor that the client sent back. Both hand
 * over to collect(), which reads turns backwards until it has enough updates and sets the next
 * cursor; join() then orders the updates, names calls by the saved results they read, and cuts the
 * page. nameOpenCalls() may follow, to search the turns before the page for what is still unnamed.
 */
#include "engine/acp/updates/history_page.h"

#include "engine/acp/updates/turn_replay.h"
#include "engine/acp/updates/update_texts.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/history.h"
#include "engine/sessions/log_reader.h"

namespace tarv::acp {
namespace {

using sessions::LogPosition;

constexpr std::size_t pageUpdates = 256;

struct RecordedUpdate {
  std::string text;
  bool continues = false;  // the next one is a piece of the same message
};

class UpdateRecorder final : public UpdateSink {
 public:
  Result<> send(std::string_view update, std::string_view messageId) override {
    // Updates without an id are never joined. A match also means that an update was recorded
    // before, so back() exists.
    if (!messageId.empty() && messageId == lastMessage_) updates.back().continues = true;
    updates.push_back({std::string(update)});
    lastMessage_ = messageId;
    return {};
  }

  std::vector<RecordedUpdate> updates;

 private:
  std::string lastMessage_;
};

}  // namespace

struct HistoryPager::Turn {
  LogPosition at;
  std::vector<RecordedUpdate> updates;
  std::vector<HistoryPage::OpenCall> openCalls;
  ToolViewer::Labels labels;
  bool damaged = false;
};

void HistoryCursor::write(json::JsonWriter& out) const {
  out.beginObject().member("offset", turn.offset).member("seq", turn.seq).member("part", part);
  out.member("end", last.offset).member("endSeq", last.seq).endObject();
}

std::optional<HistoryCursor> HistoryCursor::read(const json::Value& value) {
  const json::Object* members = value.object();
  if (!members || members->size() != 5) return std::nullopt;
  HistoryCursor cursor;
  const std::pair<std::string_view, std::uint64_t*> fields[] = {{"offset", &cursor.turn.offset},
                                                                {"seq", &cursor.turn.seq},
                                                                {"part", &cursor.part},
                                                                {"end", &cursor.last.offset},
                                                                {"endSeq", &cursor.last.seq}};
  for (const auto& [name, field] : fields) {
    const json::Value* member = value.find(name);
    const auto number = member ? member->unsignedInteger() : std::nullopt;
    if (!number) return std::nullopt;
    *field = *number;
  }
  // Checks only that the cursor makes sense in itself; before() compares it with the log.
  const bool inOrder = cursor.turn.seq <= cursor.last.seq && cursor.turn.offset <= cursor.last.offset;
  return cursor.turn.seq > 0 && inOrder ? std::optional(cursor) : std::nullopt;
}

HistoryPage HistoryPager::newest() {
  sessions::LogTailReader reader(source_.log, source_.end);
  reader.passOverDamage();
  const auto last = reader.previous();
  // A failed read gives a damaged page, an empty log an empty page without damage. Otherwise the
  // last readable record goes into the cursors of this paging.
  if (!last) return {.damaged = true};
  return *last ? collect({}, source_.end, (*last)->position()) : HistoryPage();
}

HistoryPage HistoryPager::before(const HistoryCursor& cursor) {
  const auto isThere = [&](LogPosition at, std::string_view kind) {
    sessions::LogReader reader(source_.log, at, source_.end);
    const auto line = reader.next();
    return line && *line && (kind.empty() || (*line)->head.kindName == kind);
  };
  std::vector<Turn> turns;
  // The client may come back with a cursor for another log: both positions must still be records,
  // and the older one the start of a turn.
  if (!isThere(cursor.last, "") || !isThere(cursor.turn, "turn_started")) return {.damaged = true};
  if (cursor.part > 0) {
    // This turn was shown only in part. Reading ends just past the start of the last record known
    // when paging began, so what was appended since doesn't count.
    turns.push_back(replay(cursor.turn, cursor.last.offset + 1, cursor.part));
    if (turns[0].updates.size() < cursor.part) return {.damaged = true};
    // replay() may give more than asked, since one frame can bring several updates. The last one
    // kept still knows whether its message goes on in the newer page.
    turns[0].updates.resize(cursor.part);
    std::erase_if(turns[0].openCalls, [&](const auto& open) { return open.index >= cursor.part; });
  }
  return collect(std::move(turns), cursor.turn.offset, cursor.last);
}

HistoryPager::Turn HistoryPager::replay(LogPosition at, std::uint64_t end, std::size_t limit) {
  Turn turn{.at = at};
  UpdateRecorder recorder;
  ToolViewer viewer(tools_);
  TurnReplay replay(recorder, viewer);
  replay.onUnknownHandle = [&](const ToolCall& call, const ToolCallView& view) {
    // The call's own update isn't recorded yet, so the present size is the index it will get.
    turn.openCalls.push_back({recorder.updates.size(), view.unknownHandle, call});
  };
  const sessions::ReplaySink sink{.turn = [&](const ConversationFrame& frame, std::uint64_t) -> Result<> {
                                    TRY(replay.send(frame));
                                    // Checked once a whole frame was sent. This error only stops
                                    // the reading and isn't taken for damage below.
                                    return recorder.updates.size() < limit ? Result<>()
                                                                           : fail(Error::HistoryPageFull);
                                  },
                                  .damaged = &turn.damaged};
  const auto replayed = sessions::replayLog(source_, at, sink, end);
  if (!replayed && replayed.error() != Error::HistoryPageFull) turn.damaged = true;
  turn.updates = std::move(recorder.updates);
  turn.labels = std::move(viewer.labels());
  return turn;
}

// Adds older turns to `turns`, which are newest first, until the page is full.
HistoryPage HistoryPager::collect(std::vector<Turn> turns, std::uint64_t end, LogPosition last) {
  std::size_t count = turns.empty() ? 0 : turns[0].updates.size();
  bool damaged = false, more = true;
  while (count < pageUpdates) {
    const auto start = sessions::previousTurn(source_, end);
    damaged |= !start;
    more = start && *start;
    if (!more) break;
    Turn turn = replay(**start, end);
    damaged |= turn.damaged;  // what can be read of it is shown
    end = turn.at.offset;
    count += turn.updates.size();
    turns.push_back(std::move(turn));
  }
  // Looks for one more turn, so that a full page that already begins with the first turn gets no
  // cursor.
  if (more) more = sessions::previousTurn(source_, end).value_or(std::nullopt).has_value();

  const LogPosition oldest = turns.empty() ? last : turns.back().at;
  HistoryPage page = join(std::move(turns));
  page.damaged = damaged;
  // Turns of 56 and 300 updates make 356: the page shows 256, and the first 100 of the older turn
  // are owed. The excess lies in the oldest turn, since reading stops as soon as there are 256.
  if (count > pageUpdates)
    page.cursor = HistoryCursor{oldest, count - pageUpdates, last};
  else if (more)
    page.cursor = HistoryCursor{oldest, 0, last};
  return page;
}

// The newest updates of the turns. A call that reads what an older turn of the page has saved is named by it.
HistoryPage HistoryPager::join(std::vector<Turn> turns) const {
  std::ranges::reverse(turns);
  HistoryPage page;
  ToolViewer::Labels labels;
  for (Turn& turn : turns) {
    for (HistoryPage::OpenCall& open : turn.openCalls) {
      // From an index within the turn to one within the page, so this must come before the turn's
      // updates are added.
      open.index += page.updates.size();
      page.openCalls.push_back(std::move(open));
    }
    for (RecordedUpdate& update : turn.updates) {
      page.continues = update.continues;
      page.updates.push_back(std::move(update.text));
    }
    // Comes after the updates were added, as nameCall() replaces one of them, and before the
    // turn's own labels join the older ones. The cut is made later still, so a result saved in the
    // part cut off can name a call that stays.
    std::erase_if(page.openCalls, [&](const auto& open) { return nameCall(page, open, labels); });
    for (auto& [handle, label] : turn.labels) labels.insert_or_assign(handle, std::move(label));
  }
  const std::size_t cut = page.updates.size() - std::min(page.updates.size(), pageUpdates);
  page.updates.erase(page.updates.begin(), page.updates.begin() + static_cast<std::ptrdiff_t>(cut));
  // Dropped before the shift below, where an index smaller than the cut would wrap around.
  std::erase_if(page.openCalls, [&](const auto& open) { return open.index < cut; });
  for (HistoryPage::OpenCall& open : page.openCalls) open.index -= cut;
  return page;
}

bool HistoryPager::nameCall(HistoryPage& page, const HistoryPage::OpenCall& open,
                            const ToolViewer::Labels& labels) const {
  const auto label = labels.find(open.handle);
  if (label == labels.end()) return false;
  ToolViewer viewer(tools_);
  viewer.labels().insert(*label);
  page.updates[open.index] = updates::toolCall(viewer.view(open.call));
  return true;
}

void HistoryPager::nameOpenCalls(HistoryPage& page) {
  if (!page.cursor) return;
  std::uint64_t end = page.cursor->turn.offset;
  // Goes back turn by turn, to the first if need be. A failed search for the previous turn also
  // ends it, and calls still open then keep the title they have.
  while (!page.openCalls.empty()) {
    const auto start = sessions::previousTurn(source_, end).value_or(std::nullopt);
    if (!start) return;
    const Turn turn = replay(*start, end);
    std::erase_if(page.openCalls, [&](const auto& open) { return nameCall(page, open, turn.labels); });
    end = start->offset;
  }
}

}  // namespace tarv::acp
