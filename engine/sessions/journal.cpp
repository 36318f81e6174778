/*
 * Takes a session's log from its creation or opening to its orderly end. A new journal stays
 * pending with nothing written; an opened one loads its log, cuts off what follows the last good
 * record and records work left open as interrupted. After that phase_ decides what is allowed.
 * Closing appends the last records, releases the files and passes a summary to the store's index.
 * mutex_ guards the state, and durableMutex_ is taken inside it, never the other way round.
 */
#include "engine/sessions/journal.h"

#include <algorithm>

#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/line.h"
#include "engine/sessions/store_error.h"

namespace tarv::sessions {
namespace {

// What is cut off a log's end stays beside it: it may be worth something to somebody.
Result<> keepCutOff(const SessionFolder& files, std::uint64_t from, std::uint64_t to) {
  // Opened for append, so ends cut off on several openings gather in one file. It is synced before
  // returning because resume shortens the log right afterwards.
  fs::File copy = TRY(fs::open(files.folder, "log.cut",
                               {.access = native::Access::append,
                                .create = native::Create::ifMissing,
                                .followLinks = false,
                                .mode = 0600}));
  std::string block;
  for (std::uint64_t at = from; at < to; at += block.size()) {
    // Copies at most 1 MiB at a time: an end of 2.5 MiB takes blocks of 1, 1 and 0.5. The second
    // resize shrinks the block to what was really read, which is also the loop's step; without the
    // break a read of nothing would repeat for ever.
    block.resize(static_cast<std::size_t>(std::min<std::uint64_t>(to - at, 1u << 20)));
    block.resize(TRY(fs::readAllAt(files.log, block, at)));
    if (block.empty()) break;
    TRY(fs::writeAll(copy, block));
  }
  TRY(fs::writeAll(copy, "\n"));
  return fs::sync(copy);
}

}  // namespace

Result<std::unique_ptr<SessionJournal>> SessionJournal::create(std::shared_ptr<SessionStore> store,
                                                               NewSession session) {
  bool child = session.parent.has_value();
  if (!text::isValidUtf8Bounded(session.workspace, 98'302) || (session.id && !isSessionId(*session.id)) ||
      (child && !isSessionId(*session.parent)))
    return fail(Error::InvalidArgument);
  // A given id must be free both as a folder and in the index. An entry whose folder is gone still
  // blocks it, unless the entry is marked deleted or the session is an import.
  if (session.id) {
    const fs::Folder* root = TRY(store->root());
    if (fs::exists(*root, *session.id)) return fail(Error::Exists);
    SessionIndex index = TRY(IndexFile::read(*root));
    const IndexedSession* entry = index.find(*session.id);
    if (entry && !entry->deleted && !session.importedMs)  // a folder that is lost may be brought in again
      return fail(Error::Exists);
  }
  SessionCreated created{.id = session.id.value_or(newSessionId()),
                         .workspace = std::move(session.workspace),
                         .child = child,
                         .host = session.host,
                         .parent = std::move(session.parent)};
  std::unique_ptr<SessionJournal> journal(new SessionJournal(std::move(store), std::move(created)));
  journal->host_ = session.host;
  journal->importMs_ = session.importedMs;
  return journal;
}

Result<std::unique_ptr<SessionJournal>> SessionJournal::open(std::shared_ptr<SessionStore> store,
                                                             const std::string& id,
                                                             const OpenOptions& options) {
  if (!isSessionId(id)) return fail(Error::NotFound);
  const fs::Folder* root = TRY(store->existingRoot());
  if (!root) return fail(Error::NotFound);
  std::unique_ptr<SessionJournal> journal(new SessionJournal(std::move(store), {.id = id}));
  TRY(journal->resume(*root, options));
  return journal;
}

SessionJournal::~SessionJournal() {
  (void)close();
}

Result<> SessionJournal::resume(const fs::Folder& root, const OpenOptions& options) {
  std::scoped_lock lock(mutex_);
  files_ = TRY(openFolder(root, created_.id, options.lockWaitMs));
  // An early return from the steps below leaves a phase in which close, run by the destructor,
  // appends nothing to a log that was not understood.
  phase_ = Phase::failed;  // until all of it is known to be good
  LoadedLog loaded = TRY(loadSessionLog(files_.log));
  IndexFile::restoreLost(root, created_.id, loaded.created);
  if (loaded.created.child && loaded.created.parent != options.parent) return fail(Error::ChildSession);

  // Appends go to end_, so a long old tail would stick out behind the new lines. It is cut only
  // after its copy is synced; if the copy fails, the opening fails and the log keeps its length.
  std::uint64_t length = TRY(named(fs::fileLength(files_.log)));
  if (length != loaded.end) {
    log::trace("session", "event=torn_tail_cut session={} offset={} bytes={}", created_.id, loaded.end,
               length - loaded.end);
    TRY(named(keepCutOff(files_, loaded.end, length)));
    TRY(named(runtime::io().setLength(files_.log, loaded.end)));
  }
  loaded.created.id = created_.id;
  created_ = std::move(loaded.created);
  host_ = options.host;
  state_ = std::move(loaded.state);
  version_ = loaded.version;
  createdMs_ = loaded.createdMs;
  updatedMs_ = loaded.updatedMs;
  end_ = loaded.end;
  snapshotEnd_ = loaded.snapshotEnd;
  // durableSeq_ stays 0, so the first awaitDurable for a record syncs the log, whatever an earlier
  // run had flushed.
  writtenSeq_ = state_.lastSeq;
  phase_ = Phase::open;
  // These entries go straight to append, which needs the open phase and does not number turns as
  // commit does, so the turn is filled in here. A turn that was being cancelled ends as cancelled,
  // not as crashed.
  std::vector<LogRecord> cutOff;
  if (state_.openTurn)
    cutOff.push_back(TurnInterrupted{*state_.openTurn,
                                     state_.cancelling ? InterruptReason::cancel : InterruptReason::crash});
  for (const ChildRecord& child : state_.children)
    if (child.open)
      cutOff.push_back(
          ChildFinished{.child = child.id, .workId = child.workId, .outcome = ChildOutcome::interrupted});
  return cutOff.empty() ? Result<>() : append(cutOff, lineTime());
}

bool SessionJournal::exists() const {
  std::scoped_lock lock(mutex_);
  return static_cast<bool>(files_.log) || closedLog_ != 0;
}

SessionLogState SessionJournal::state() const {
  std::scoped_lock lock(mutex_);
  return state_;
}

void SessionJournal::setImportTime(std::uint64_t timeMs) {
  std::scoped_lock lock(mutex_);
  importMs_ = timeMs;
}

std::uint64_t SessionJournal::recordTime() const {
  return importMs_.value_or(lineTime());
}

void SessionJournal::setReportsFrom(std::optional<LogPosition> position) {
  std::scoped_lock lock(mutex_);
  state_.reportsFrom = position;
}

std::uint64_t SessionJournal::updatedMs() const {
  std::scoped_lock lock(mutex_);
  return updatedMs_;
}

Result<LogSource> SessionJournal::source() const {
  std::scoped_lock lock(mutex_);
  if (!files_.log) return fail(Error::SessionClosed);
  // The reader gets handles of its own, independent of this journal's, and an end_ read under the
  // lock, so that it can stop before a line still being written. The lambda gathers the errors of
  // both openings for named.
  auto opened = [&]() -> Result<LogSource> {
    LogSource source{.blobPath = paths::join({store_->path(), created_.id, "blobs"}), .end = end_};
    source.log = TRY(fs::openFile(files_.folder, "log.jsonl"));
    source.blobs = TRY(fs::openDir(files_.folder, "blobs"));
    return source;
  }();
  return named(std::move(opened));
}

Result<> SessionJournal::close() {
  Result<> result;
  bool wasOpen = false;
  {
    std::scoped_lock lock(mutex_);
    if (phase_ == Phase::closed) return {};
    // usable moves the phase to failed if an earlier sync failed, so wasOpen has to be read after
    // it. Such a log gets no last records.
    if (phase_ == Phase::open) result = usable();
    wasOpen = phase_ == Phase::open;
    if (wasOpen) {
      std::vector<LogRecord> last;
      if (state_.openTurn)
        last.push_back(TurnInterrupted{
            *state_.openTurn, state_.cancelling ? InterruptReason::cancel : InterruptReason::closed});
      last.push_back(Closed{});
      bool wasActive = active_;
      // When Closed is the only record, waiting for the number before it is enough: with 5
      // durable, Closed becomes 6 and awaitDurable(5) needs no sync. An interruption or an import
      // waits for the very last number.
      std::uint64_t before = writtenSeq_;
      result = append(last, recordTime());
      active_ = wasActive;
      // That it was closed in order may be lost, nothing else.
      if (result) result = awaitDurable(last.size() > 1 || importMs_ ? writtenSeq_.load() : before);
      // Noted while the handle is open, because updateIndex runs after release. A time before 1970
      // becomes 0, as it would wrap round in an unsigned number.
      if (auto info = fs::statFile(files_.log)) {
        closedLog_ = info->size;
        closedLogMtime_ = static_cast<std::uint64_t>(std::max<std::int64_t>(info->modifiedNs / 1'000'000, 0));
      }
    } else if (phase_ == Phase::pending && !early_.empty()) {
      log::trace("session", "event=held_lines_dropped session={}", created_.id);
    }
    release();
  }
  // Outside the block, since updateIndex takes mutex_ itself.
  if (wasOpen && !importMs_) updateIndex();
  return result;
}

void SessionJournal::release() {
  // Waits for a running flush, which uses files_ under this mutex; the caller already holds
  // mutex_.
  std::scoped_lock lock(durableMutex_);
  files_.release();
  unflushedBlobs_.clear();
  early_ = {};
  phase_ = Phase::closed;
}

// What listings show of the session. The log is written first: the index never knows more than it.
void SessionJournal::updateIndex() {
  IndexedSession entry;
  {
    std::scoped_lock lock(mutex_);
    entry.id = created_.id;
    entry.origin = created_.workspace;
    entry.workspace = state_.text(SetKey::workspace).value_or("");
    if (entry.workspace.empty()) entry.workspace = created_.workspace;
    entry.title = state_.value(SetKey::title);
    entry.language = state_.value(SetKey::language);
    entry.parent = created_.parent;
    entry.created = createdMs_;
    entry.updated = updatedMs_;
    entry.turns = state_.turns();
    // Only the present host's slot is set, and only after activity, so just opening and closing a
    // session does not count as use.
    if (active_) entry.opened[static_cast<std::size_t>(host_)] = updatedMs_;
    entry.log = closedLog_;
    entry.logMtime = closedLogMtime_;
    if (files_.log)
      if (auto info = fs::statFile(files_.log)) {
        entry.log = info->size;
        entry.logMtime = static_cast<std::uint64_t>(std::max<std::int64_t>(info->modifiedNs / 1'000'000, 0));
      }
    entry.child = created_.child;
    entry.host = created_.host;
  }
  store_->updateIndex(entry);
}

}  // namespace tarv::sessions
