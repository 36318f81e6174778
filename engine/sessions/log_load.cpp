/*
 * Works out a session's present state, without replaying the whole log when there is a usable
 * snapshot. load checks the first record, readTail goes backward for the newest snapshot and the
 * latest activity, stateOf turns the snapshot into a state, and a forward pass applies the records
 * after it. loadSessionLog runs load again after Corrupt, with a shorter length or with damaged
 * lines passed over. Damage carries that choice and the place of the damage between the tries.
 */
#include "engine/sessions/log_load.h"

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/sessions/log_reader.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

// Both ways of being unreadable become Corrupt, the one error after which loadSessionLog tries
// again.
Error loadFailure(Error error) {
  return error == Error::Corrupt || error == Error::BadBody ? Error::Corrupt : fileFailure(error);
}

// What the backward pass looks for.
struct Tail {
  std::optional<Snapshot> snapshot;
  LogPosition snapshotAt;
  std::uint64_t snapshotEnd = 0;
  std::optional<std::uint64_t> messageMs;
};

// Where the log is damaged, and what to do about it.
struct Damage {
  std::optional<std::uint64_t> at;
  bool passOver = false;
};

Result<Tail> readTail(const fs::File& log, std::uint64_t firstEnd, std::uint64_t length, Damage& damage) {
  Tail tail;
  LogTailReader reader(log, length);
  if (damage.passOver) reader.passOverDamage();
  while (!tail.snapshot || !tail.messageMs) {
    auto line = reader.previous();
    // Even when damage is passed over, the reader can't go back beyond a bad first line. The
    // search then ends with what it has found so far.
    if (!line && damage.passOver && line.error() == Error::Corrupt) break;
    if (!line) {
      damage.at = reader.damagedAt();
      return fail(loadFailure(line.error()));
    }
    if (!*line || (*line)->offset < firstEnd) break;
    const RecordHead& head = (*line)->head;
    if (!head.kind) continue;
    bool isItem = head.kindName == "item";
    if (isItem && !tail.messageMs) {
      auto item = parseRecord(head);
      // Once the snapshot is found, an older item is wanted only for its time, so one that can't
      // be parsed is ignored.
      if (!item && !tail.snapshot) return fail(Error::Corrupt);
      if (item && isActivityItem(std::get<Item>(*item).type)) tail.messageMs = head.timeMs;
    } else if (head.kindName == "snapshot" && !tail.snapshot) {
      auto snapshot = parseRecord(head);
      if (!snapshot && damage.passOver) continue;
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
Result<std::optional<SessionLogState>> stateOf(const Tail& tail, std::uint64_t forkSeq) {
  auto stored = parseLogState(tail.snapshot->state);
  if (!stored) return fail(Error::Corrupt);
  if (!stored->countsContinued || (!stored->state.inputsTracked && !stored->inputsUnknown))
    return std::nullopt;
  SessionLogState& state = stored->state;
  // Without a fork forkSeq is 0, and as record numbers start at 1, no snapshot then counts as the
  // source's.
  bool ofSource = tail.snapshotAt.seq <= forkSeq;
  if (ofSource) {
    state.children.clear();
    state.forgetInputs();
  }
  const auto& reports = state.reportsFrom;
  // The mark is kept only if it belongs to this session and lies before the snapshot. With forkSeq
  // 40 and a snapshot numbered 90, the numbers 41 to 89 pass, while 40 and 90 don't.
  if (stored->reportsUnreadable ||
      (reports && (ofSource || reports->seq <= forkSeq || reports->seq >= tail.snapshotAt.seq ||
                   reports->offset >= tail.snapshotEnd))) {
    log::trace("session", "event=reports_from_dropped snapshot_end={}", tail.snapshotEnd);
    state.reportsFrom.reset();
  }
  state.lastSeq = tail.snapshotAt.seq;
  return std::move(state);
}

// Up to `length`, which follows a line feed.
Result<LoadedLog> load(const fs::File& log, std::uint64_t length, Damage& damage) {
  LoadedLog loaded;
  LogReader first(log, {1, 0}, length);
  if (damage.passOver) first.passOverDamage();
  auto line = first.next();
  // Offset 0 makes loadSessionLog pass over the damage, as cutting the log there would leave
  // nothing.
  if (!line && line.error() == Error::Corrupt) damage.at = 0;
  if (!line) return fail(loadFailure(line.error()));
  if (!*line || !(*line)->head.kind) return fail(Error::Corrupt);
  std::uint64_t firstEnd = (*line)->end();
  loaded.createdMs = (*line)->head.timeMs;
  if (first.passedDamage()) {
    // The line that was read is then an ordinary record, so the backward search must be able to
    // reach it.
    firstEnd = (*line)->offset;  // the session's own record is lost
  } else {
    auto created = parseRecord((*line)->head);
    if (!created || !std::holds_alternative<SessionCreated>(*created)) return fail(Error::Corrupt);
    loaded.created = std::get<SessionCreated>(std::move(*created));
  }
  std::uint64_t forkSeq = loaded.created.forkedFrom ? loaded.created.forkedFrom->seq : 0;

  Tail tail = TRY(readTail(log, firstEnd, length, damage));
  LogPosition from{2, firstEnd};
  loaded.state.lastSeq = 1;
  // What a snapshot of an older tarv doesn't count is counted from the beginning.
  std::optional<SessionLogState> stored;
  if (tail.snapshot) stored = TRY(stateOf(tail, forkSeq));
  if (stored) {
    loaded.state = std::move(*stored);
    loaded.snapshotEnd = tail.snapshotEnd;
    // After a snapshot numbered 90 that ends at offset 5000, the replay expects number 91 at
    // offset 5000.
    from = {tail.snapshotAt.seq + 1, tail.snapshotEnd};
  }
  loaded.updatedMs = tail.messageMs.value_or(loaded.createdMs);

  LogReader reader(log, from, length);
  if (damage.passOver) reader.passOverDamage();
  for (;;) {
    auto next = reader.next();
    if (!next) {
      damage.at = reader.damagedAt();
      return fail(loadFailure(next.error()));
    }
    if (!*next) return loaded;
    const RecordHead& head = (*next)->head;
    // A record of an unknown kind can't be applied, but it uses up a number and shows that the log
    // went on after any closing.
    if (!head.kind) {
      loaded.state.lastSeq = head.seq;
      loaded.state.closed = false;
      continue;
    }
    auto record = parseRecord(head);
    if (!record && damage.passOver) continue;
    if (!record) return fail(Error::Corrupt);
    loaded.state.apply(*record, (*next)->position(), forkSeq);
  }
}

}  // namespace

Result<LoadedLog> loadSessionLog(const fs::File& log) {
  auto end = soundEnd(log);
  if (!end) return fail(loadFailure(end.error()));
  if (end->version > newestVersion) return fail(Error::UnsupportedVersion);
  Damage damage;
  // With length 9000 and damage at 7000, the next try ends at 7000 if no turn ended in between.
  // Otherwise it keeps 9000 and passes over the bad lines, and that try is the last one.
  for (;;) {
    // A body that can't be parsed reports no place, so the place from the try before must not
    // remain.
    damage.at.reset();
    auto loaded = load(log, end->length, damage);
    if (loaded) {
      loaded->end = end->length;
      loaded->version = end->version;
      return loaded;
    }
    if (loaded.error() != Error::Corrupt || damage.passOver) return loaded;
    // Only what belongs to a turn that never ended may be given up.
    if (damage.at.value_or(0) == 0 || TRY(holdsTurnEnd(log, *damage.at, end->length)))
      damage.passOver = true;
    else
      end->length = *damage.at;
  }
}

}  // namespace tarv::sessions
