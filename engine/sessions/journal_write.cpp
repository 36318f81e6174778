// How records get into a session's log, and when they are on the disk.
#include <algorithm>

#include "engine/base/files/io.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/entry_check.h"
#include "engine/sessions/journal.h"
#include "engine/sessions/line.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

// Bytes of log since the end of the last snapshot.
constexpr std::uint64_t snapshotInterval = 65'536;

template <class... Kinds>
bool isAnyOf(const LogRecord& record) {
  return (std::holds_alternative<Kinds>(record) || ...);
}

bool contains(const std::vector<LogRecord>& entries, auto test) {
  return std::ranges::any_of(entries, test);
}

// openTurn is the state after the batch. Usage set within a turn can wait, because the record that
// ends the turn forces a sync that covers it; outside a turn no such record is due. Turn starts
// and items wait in the same way.
bool mustNotBeLost(const LogRecord& record, std::optional<std::uint64_t> openTurn) {
  if (const auto* set = std::get_if<SetValue>(&record))
    return set->key == SetKey::permissions || (set->key == SetKey::usage && !openTurn) ||
           set->key == SetKey::movedFiles;
  return isAnyOf<TurnCommitted, TurnInterrupted, ChildSpawned, ChildFinished, TurnCancelling>(record);
}

bool isMessage(const LogRecord& record) {
  const auto* item = std::get_if<Item>(&record);
  return item && isActivityItem(item->type);
}

// Whether listings show something that the record changes.
bool changesIndex(const LogRecord& record) {
  if (const auto* set = std::get_if<SetValue>(&record))
    return set->key == SetKey::title || set->key == SetKey::workspace || set->key == SetKey::language;
  return isAnyOf<TurnStarted, TurnCommitted, TurnInterrupted>(record);
}

}  // namespace

Result<std::uint64_t> SessionJournal::commit(std::vector<LogRecord> entries) {
  if (entries.empty()) return fail(Error::InvalidArgument);
  // Checked before the lock is taken. Numbering, writing and a due snapshot then share one hold of
  // mutex_, so that numbers and offsets match the log even with several writers.
  for (const LogRecord& entry : entries) TRY(checkEntry(entry));
  bool starts = contains(entries, isAnyOf<TurnStarted>);
  bool indexChanged = false;
  bool mustLast = false;
  std::uint64_t seq = 0;
  {
    std::scoped_lock lock(mutex_);
    TRY(usable());
    TRY(numberTurns(entries));
    if (contains(entries, isAnyOf<Compacted>)) version_ = newestVersion;  // earlier readers would miss it
    std::uint64_t timeMs = recordTime();
    if (phase_ == Phase::pending) {
      // An import doesn't wait for a turn: its first batch makes the folder, whatever it contains.
      if (!starts && !importMs_) {
        TRY(keepForOpening(entries, timeMs));
        return state_.lastSeq;
      }
      TRY(begin(entries, timeMs));
    } else {
      TRY(append(entries, timeMs));
    }
    snapshotIfDue(entries, timeMs);
    seq = writtenSeq_;
    if (importMs_) return seq;
    mustLast =
        contains(entries, [&](const LogRecord& entry) { return mustNotBeLost(entry, state_.openTurn); });
    // The index hears of a turn's start and of the first message committed after it, not of later
    // ones. A start and three messages, each in its own commit, give two updates.
    if (starts) messageIndexed_ = false;
    indexChanged = contains(entries, changesIndex);
    if (!indexChanged && !messageIndexed_ && contains(entries, isMessage))
      indexChanged = messageIndexed_ = true;
  }
  // Done without mutex_, so that others can append during the sync. If it fails, the index is not
  // updated and so doesn't get ahead of the disk.
  if (mustLast) TRY(awaitDurable(seq));
  if (indexChanged) updateIndex();
  return seq;
}

// With the lock held: whether anything can be written.
Result<> SessionJournal::usable() {
  if (phase_ == Phase::closed) return fail(Error::SessionClosed);
  if (phase_ == Phase::failed) return fail(failure_ == Error::None ? Error::Io : failure_);
  // awaitDurable notes a failed sync without holding mutex_; the next writer finds it here and
  // turns it into the failed phase.
  if (Error error = syncFailure_; error != Error::None) return broken(error);
  return {};
}

Result<> SessionJournal::broken(Error error) {
  if (phase_ == Phase::open) phase_ = Phase::failed;
  if (failure_ == Error::None) failure_ = error;
  return fail(error);
}

// The rules of a turn's life, and which turn each entry belongs to.
Result<> SessionJournal::numberTurns(std::vector<LogRecord>& entries) const {
  // Worked out on copies, so a refused batch leaves the journal's state as it was.
  std::uint64_t last = state_.lastTurn;
  std::optional<std::uint64_t> open = state_.openTurn;
  bool cancelling = state_.cancelling;
  std::vector<std::pair<std::string_view, std::optional<std::string_view>>>
      children;  // work ids of open ones
  auto workOf = [&](std::string_view child) -> std::optional<std::string_view> {
    // The batch's own changes hide the recorded state, and the search from the back lets the
    // latest win. For spawn c/w, finish c/w, spawn c/w2 the answers are none, w, none, so all
    // three pass.
    auto changed = std::find_if(children.rbegin(), children.rend(),
                                [&](const auto& entry) { return entry.first == child; });
    if (changed != children.rend()) return changed->second;
    const ChildRecord* known = state_.findChild(child);
    return known && known->open ? std::optional<std::string_view>(known->workId) : std::nullopt;
  };
  for (LogRecord& entry : entries) {
    if (auto* start = std::get_if<TurnStarted>(&entry)) {
      // ~0ull is 2^64 - 1, so the highest number given out is 2^64 - 2 and ++last can't wrap.
      if (open || last > ~0ull - 2) return fail(Error::InvalidTransition);
      open = start->turn = ++last;
      cancelling = false;
    } else if (auto* compacted = std::get_if<Compacted>(&entry)) {
      compacted->turn = open;
    } else if (auto* spawned = std::get_if<ChildSpawned>(&entry)) {
      if (workOf(spawned->child)) return fail(Error::InvalidTransition);
      children.emplace_back(spawned->child, spawned->workId);
    } else if (auto* finished = std::get_if<ChildFinished>(&entry)) {
      // An empty optional differs from every work id, so this refuses a child without open work as
      // well as one that is busy with other work.
      if (workOf(finished->child) != finished->workId) return fail(Error::InvalidTransition);
      children.emplace_back(finished->child, std::nullopt);
    } else if (isAnyOf<Item, TurnCommitted, TurnInterrupted, TurnCancelling>(entry)) {
      bool cancels = isAnyOf<TurnCancelling>(entry);
      if (!open || (cancels && cancelling)) return fail(Error::InvalidTransition);
      if (auto* item = std::get_if<Item>(&entry)) item->turn = *open;
      if (auto* end = std::get_if<TurnCommitted>(&entry)) end->turn = *open;
      if (auto* end = std::get_if<TurnInterrupted>(&entry)) end->turn = *open;
      if (auto* mark = std::get_if<TurnCancelling>(&entry)) mark->turn = *open;
      cancelling = cancelling || cancels;
      if (isAnyOf<TurnCommitted, TurnInterrupted>(entry)) open.reset();
    }
  }
  return {};
}

Result<> SessionJournal::encode(const std::vector<LogRecord>& entries, std::uint64_t timeMs,
                                std::uint64_t firstSeq) {
  // buffer_ is not cleared here, because begin has already put lines in front. The offset is added
  // before the number is worked out: with firstSeq 7 the first entry gets 7 + 1 - 1 = 7, the next
  // 8.
  offsets_.clear();
  for (const LogRecord& entry : entries) {
    offsets_.push_back(buffer_.size());
    TRY(encodeRecord(buffer_, version_, firstSeq + offsets_.size() - 1, timeMs, entry));
  }
  return {};
}

// The entries of the last encode stand in the log, which began at `end_` then.
void SessionJournal::take(const std::vector<LogRecord>& entries, std::uint64_t timeMs,
                          std::uint64_t firstSeq) {
  // Has to run before end_ moves on: with end_ at 1000 and offsets 0 and 80, the entries stand at
  // 1000 and 1080.
  for (std::size_t i = 0; i < entries.size(); ++i)
    state_.apply(entries[i], {firstSeq + i, end_ + offsets_[i]},
                 created_.forkedFrom ? created_.forkedFrom->seq : 0);
  if (contains(entries, isMessage)) updatedMs_ = timeMs;
}

// Before the first turn there is no log: the lines wait, numbered as they will stand in it.
Result<> SessionJournal::keepForOpening(const std::vector<LogRecord>& entries, std::uint64_t timeMs) {
  // Only records that need neither a turn nor a blob can wait, as there is no folder yet to hold a
  // blob.
  if (!std::ranges::all_of(entries, isAnyOf<SetValue, InputAccepted, InputDelivered, InputWithdrawn>) ||
      contains(entries, [](const LogRecord& entry) { return blobsOf(entry) && !blobsOf(entry)->empty(); }))
    return fail(Error::InvalidTransition);
  // Number 1 is kept for the created record. With lastSeq 0 the first held entry gets 1 + 1 = 2;
  // with lastSeq 3 the next gets 4.
  std::uint64_t firstSeq = std::max<std::uint64_t>(state_.lastSeq, 1) + 1;
  buffer_.clear();
  TRY(encode(entries, timeMs, firstSeq));
  early_ += buffer_;
  take(entries, timeMs, firstSeq);
  return {};
}

Result<> SessionJournal::begin(const std::vector<LogRecord>& entries, std::uint64_t timeMs) {
  std::uint64_t firstSeq = std::max<std::uint64_t>(state_.lastSeq, 1) + 1;
  buffer_.clear();
  // The created record, the held lines and this batch go into one buffer, so the folder starts
  // with all of them. If a step up to the making of the folder fails, early_ and the phase are
  // unchanged and a later commit can try again.
  TRY(encodeRecord(buffer_, version_, 1, timeMs, created_));
  buffer_ += early_;
  TRY(encode(entries, timeMs, firstSeq));
  const fs::Folder* root = TRY(store_->root());
  SessionFolder files =
      TRY(importMs_ ? stageFolder(*root, created_.id, buffer_) : publishFolder(*root, created_.id, buffer_));

  // awaitDurable reads files_ and newIn_ under this mutex alone, so changing them takes both.
  std::scoped_lock lock(durableMutex_);
  files_ = std::move(files);
  createdMs_ = updatedMs_ = timeMs;
  // end_ is still 0, which makes offsets in the buffer the offsets in the log.
  take(entries, timeMs, firstSeq);
  early_ = {};
  end_ = buffer_.size();
  phase_ = Phase::open;
  active_ = true;
  // The first lines count as durable, yet newIn_ makes the next awaitDurable sync the folder and
  // the root all the same.
  durableSeq_ = writtenSeq_ = state_.lastSeq;
  newIn_ = root;
  return {};
}

Result<> SessionJournal::append(const std::vector<LogRecord>& entries, std::uint64_t timeMs) {
  // A record must not name a blob that isn't there. This is settled before a byte is written, so
  // the journal stays usable after a refusal.
  for (const LogRecord& entry : entries)
    if (const auto* ids = blobsOf(entry))
      for (const std::string& id : *ids)
        if (!fs::exists(files_.blobs, id)) return fail(Error::InvalidTransition);

  std::uint64_t firstSeq = state_.lastSeq + 1;
  buffer_.clear();
  TRY(encode(entries, timeMs, firstSeq));
  // What a failed write leaves is an unfinished last line: readers stop before it, the next open cuts it off.
  if (auto written = fs::writeAllAt(files_.log, buffer_, end_); !written)
    return broken(fileFailure(written.error()));
  take(entries, timeMs, firstSeq);
  end_ += buffer_.size();
  // Raised only after the write, since awaitDurable reads it without mutex_ and takes it for what
  // a sync will cover.
  writtenSeq_ = state_.lastSeq;
  // Resume writes the interruption after a crash by itself, so it must not make the session look
  // used.
  active_ = active_ || contains(entries, [](const LogRecord& entry) {
              const auto* interrupted = std::get_if<TurnInterrupted>(&entry);
              return isAnyOf<TurnStarted, Item, TurnCommitted, TurnCancelling>(entry) ||
                     (interrupted && interrupted->reason != InterruptReason::crash);
            });
  return {};
}

// A reader folds only what follows the newest snapshot. One that can't be written is left out.
void SessionJournal::snapshotIfDue(const std::vector<LogRecord>& entries, std::uint64_t timeMs) {
  if (phase_ != Phase::open) return;
  // With snapshotEnd_ at 4,000, an end_ of 69,535 is one byte short and 69,536 is due. A
  // compaction gets its snapshot at once.
  if (!contains(entries, isAnyOf<Compacted>) && end_ - snapshotEnd_ < snapshotInterval) return;
  std::vector<LogRecord> snapshot;
  // Names the last record it covers and takes the number after that for itself.
  snapshot.push_back(Snapshot{state_.lastSeq, writeLogState(state_), state_.compactionOffset});
  std::uint64_t seq = state_.lastSeq + 1;
  buffer_.clear();
  if (!encode(snapshot, timeMs, seq)) {
    log::trace("session", "event=snapshot_skipped session={}", created_.id);
    // Moves the mark, so that the next try comes an interval later and not with each commit.
    snapshotEnd_ = end_;
    return;
  }
  if (auto written = fs::writeAllAt(files_.log, buffer_, end_); !written) {
    log::trace("session", "event=snapshot_write_failed session={} error={}", created_.id,
               errorName(written.error()));
    // The batch itself is in the log already, so its commit still succeeds. If the unfinished line
    // can be cut off, the next commit tries again; if not, the journal takes no more records.
    if (!runtime::io().setLength(files_.log, end_)) (void)broken(fileFailure(written.error()));
    return;
  }
  take(snapshot, timeMs, seq);
  end_ += buffer_.size();
  snapshotEnd_ = end_;
  writtenSeq_ = state_.lastSeq;
}

// What the disk once refused to keep can't be counted on any more.
Result<> SessionJournal::flushed(Result<> result) {
  if (result) return result;
  syncFailure_ = fileFailure(result.error());
  return fail(syncFailure_);
}

Result<> SessionJournal::awaitDurable(std::uint64_t seq) {
  std::scoped_lock lock(durableMutex_);
  if (durableSeq_ >= seq && !newIn_) return {};
  if (Error error = syncFailure_; error != Error::None) return fail(error);
  if (!files_.log) return fail(Error::SessionClosed);
  // Read before the sync, because records appended during it may miss it. When 7 is asked for and
  // 9 is written, the sync covers 9, and a later wait for 8 or 9 returns at once.
  std::uint64_t written = writtenSeq_;
  TRY(flushed([&]() -> Result<> {
    // Blobs go first, as the records synced next may name them. A new session also needs its
    // folder and the root synced, or its name could be lost in a power failure.
    TRY(blobs::flush(files_.blobs, std::exchange(unflushedBlobs_, {})));
    if (durableSeq_ < seq) TRY(fs::sync(files_.log));
    if (!newIn_) return {};
    TRY(fs::sync(files_.folder));
    return fs::sync(*newIn_);
  }()));
  newIn_ = nullptr;
  // If only the folders needed a sync, the log had none, and the number must stay.
  if (durableSeq_ < seq) durableSeq_ = written;
  return {};
}

Result<std::string> SessionJournal::storeBlob(std::string_view bytes, bool atOnce) {
  const fs::Folder folder = TRY(blobFolder());
  std::vector<fs::File> unflushed;
  // Without a list the blob is flushed right away; with one its file comes back open and waits for
  // the next sync.
  std::string id = TRY(blobs::store(folder, bytes, atOnce ? nullptr : &unflushed));
  TRY(flushLater(folder, std::move(unflushed)));
  return id;
}

Result<std::string> SessionJournal::storeBlobFile(const fs::File& source, std::uint64_t size) {
  const fs::Folder folder = TRY(blobFolder());
  std::vector<fs::File> unflushed;
  std::string id = TRY(blobs::storeFile(folder, source, size, &unflushed));
  TRY(flushLater(folder, std::move(unflushed)));
  return id;
}

Result<> SessionJournal::flushLater(const fs::Folder& folder, std::vector<fs::File> blobs) {
  constexpr std::size_t mostOpenFiles = 64;
  std::scoped_lock lock(durableMutex_);
  std::ranges::move(blobs, std::back_inserter(unflushedBlobs_));
  // Each waiting blob keeps a file open: 63 may wait, and the 64th has them all flushed.
  if (unflushedBlobs_.size() < mostOpenFiles) return {};
  return flushed(blobs::flush(folder, std::exchange(unflushedBlobs_, {})));
}

// A handle of its own, so that several blobs can be written at once and while the session is closed.
Result<fs::Folder> SessionJournal::blobFolder() const {
  // Held just while the handle is opened; the blob is then written without it.
  std::scoped_lock lock(mutex_);
  if (phase_ == Phase::pending) return fail(Error::InvalidTransition);
  if (phase_ == Phase::closed) return fail(Error::SessionClosed);
  if (phase_ == Phase::failed) return fail(failure_ == Error::None ? Error::Io : failure_);
  return named(fs::open(files_.folder, "blobs", {.folder = true, .followLinks = false}));
}

}  // namespace tarv::sessions
