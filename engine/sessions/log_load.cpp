#include "engine/sessions/log_load.h"

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

Error loadFailure(Error error) {
  return error == Error::Corrupt || error == Error::BadBody ? Error::Corrupt : fileFailure(error);
}

// What the backward pass looks for.
struct Tail {
  std::optional<Snapshot> snapshot;
  LogPosition snapshotAt;
  std::uint64_t snapshotEnd = 0;
  std::optional<std::uint64_t> messageMs;
  std::optional<std::uint64_t> activityMs;
  bool cutShort = false;  // by a damaged line older than the snapshot
};

Result<Tail> readTail(const fs::File& log, std::uint64_t firstEnd, std::uint64_t length,
                      std::uint64_t& damagedAt) {
  Tail tail;
  LogTailReader reader(log, length);
  while (!tail.snapshot || !tail.messageMs) {
    auto line = reader.previous();
    if (!line && tail.snapshot) {
      tail.cutShort = true;
      break;
    }
    if (!line) {
      damagedAt = reader.damagedAt();
      return fail(loadFailure(line.error()));
    }
    if (!*line || (*line)->offset < firstEnd) break;
    const RecordHead& head = (*line)->head;
    if (!head.kind) continue;
    bool isItem = head.kindName == "item";
    if (!tail.activityMs && (isItem || head.kindName == "turn_started" || head.kindName == "turn_committed" ||
                             head.kindName == "turn_cancelling"))
      tail.activityMs = head.timeMs;
    if (isItem && !tail.messageMs) {
      auto item = parseRecord(head);
      if (!item && !tail.snapshot) return fail(Error::Corrupt);
      if (item && isActivityItem(std::get<Item>(*item).type)) tail.messageMs = head.timeMs;
    } else if (head.kindName == "snapshot" && !tail.snapshot) {
      auto snapshot = parseRecord(head);
      if (!snapshot) return fail(Error::Corrupt);
      tail.snapshot = std::get<Snapshot>(std::move(*snapshot));
      tail.snapshotAt = (*line)->position();
      tail.snapshotEnd = (*line)->end();
    }
  }
  return tail;
}

// A snapshot that was taken by the session this one was forked from says nothing about its subagents and
// inputs.
Result<SessionLogState> stateOf(const Tail& tail, std::uint64_t forkSeq) {
  auto stored = parseLogState(tail.snapshot->state);
  if (!stored) return fail(Error::Corrupt);
  SessionLogState& state = stored->state;
  bool ofSource = tail.snapshotAt.seq <= forkSeq;
  if (ofSource) {
    state.children.clear();
    state.forgetInputs();
  }
  const auto& reports = state.reportsFrom;
  if (stored->reportsUnreadable ||
      (reports && (ofSource || reports->seq <= forkSeq || reports->seq >= tail.snapshotAt.seq ||
                   reports->offset >= tail.snapshotEnd))) {
    log::trace("session", "event=reports_from_dropped snapshot_end={}", tail.snapshotEnd);
    state.reportsFrom.reset();
  }
  state.lastSeq = tail.snapshotAt.seq;
  return std::move(state);
}

// Up to `length`, which follows a line feed. `damagedAt` tells where a Corrupt log's bad line begins.
Result<LoadedLog> load(const fs::File& log, std::uint64_t length, std::uint64_t& damagedAt) {
  LoadedLog loaded;
  LogReader first(log, {1, 0}, length);
  auto line = first.next();
  if (!line) return fail(loadFailure(line.error()));
  if (!*line || !(*line)->head.kind) return fail(Error::Corrupt);
  auto created = parseRecord((*line)->head);
  if (!created || !std::holds_alternative<SessionCreated>(*created)) return fail(Error::Corrupt);
  loaded.created = std::get<SessionCreated>(std::move(*created));
  loaded.createdMs = (*line)->head.timeMs;
  std::uint64_t firstEnd = (*line)->end();
  std::uint64_t forkSeq = loaded.created.forkedFrom ? loaded.created.forkedFrom->seq : 0;

  Tail tail = TRY(readTail(log, firstEnd, length, damagedAt));
  LogPosition from{2, firstEnd};
  loaded.state.lastSeq = 1;
  if (tail.snapshot) {
    loaded.state = TRY(stateOf(tail, forkSeq));
    loaded.snapshotEnd = tail.snapshotEnd;
    from = {tail.snapshotAt.seq + 1, tail.snapshotEnd};
  }
  loaded.updatedMs =
      std::max(loaded.createdMs, tail.messageMs.value_or(tail.cutShort ? tail.activityMs.value_or(0) : 0));

  LogReader reader(log, from, length);
  for (;;) {
    auto next = reader.next();
    if (!next) {
      damagedAt = reader.damagedAt();
      return fail(loadFailure(next.error()));
    }
    if (!*next) return loaded;
    const RecordHead& head = (*next)->head;
    if (!head.kind) {
      loaded.state.lastSeq = head.seq;
      loaded.state.closed = false;
      continue;
    }
    auto record = parseRecord(head);
    if (!record) return fail(Error::Corrupt);
    loaded.state.apply(*record, (*next)->position(), forkSeq);
  }
}

}  // namespace

Result<LoadedLog> loadSessionLog(const fs::File& log) {
  auto end = soundEnd(log);
  if (!end) return fail(loadFailure(end.error()));
  if (end->version > newestVersion) return fail(Error::UnsupportedVersion);
  for (;;) {
    std::uint64_t damagedAt = 0;
    auto loaded = load(log, end->length, damagedAt);
    if (loaded) {
      loaded->end = end->length;
      loaded->version = end->version;
      return loaded;
    }
    // Only what belongs to a turn that never ended may be given up.
    if (loaded.error() != Error::Corrupt || damagedAt == 0 || TRY(holdsTurnEnd(log, damagedAt, end->length)))
      return loaded;
    end->length = damagedAt;
  }
}

}  // namespace tarv::sessions
