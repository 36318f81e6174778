// The write side of a session's log: checks what is to be recorded, numbers it, appends it in one write and
// has on the disk what must not be lost.
#pragma once

#include <atomic>
#include <mutex>

#include "engine/sessions/log_load.h"
#include "engine/sessions/session_folder.h"
#include "engine/sessions/store.h"

namespace tarv::sessions {

struct NewSession {
  std::string workspace;
  SessionHost host = SessionHost::app;
  // A subagent's session is named by its parent.
  std::optional<std::string> id;
  std::optional<std::string> parent;
  // History that is brought in: it began then, its records are flushed only when the session is closed, and
  // nobody sees it before publishStaged (session_folder.h).
  std::optional<std::uint64_t> importedMs;
};

struct OpenOptions {
  SessionHost host = SessionHost::app;  // who opens it now
  std::optional<std::string> parent;    // needed for a subagent's session
  std::int64_t lockWaitMs = 2000;
};

// Where a log can be read while it is written.
struct LogSource {
  fs::File log;
  fs::Folder blobs;
  std::string blobPath;
  std::uint64_t end = 0;  // just past the last record
};

// May be used by several threads at once.
class SessionJournal {
 public:
  // Nothing is on the disk before the first turn begins. InvalidArgument, Exists.
  static Result<std::unique_ptr<SessionJournal>> create(std::shared_ptr<SessionStore> store,
                                                        NewSession session);

  // Takes the session's lock and marks a turn that a crash left open as interrupted, and the work of
  // subagents. NotFound, Busy, Corrupt, UnsupportedVersion, ChildSession.
  static Result<std::unique_ptr<SessionJournal>> open(std::shared_ptr<SessionStore> store,
                                                      const std::string& id, const OpenOptions& options);
  ~SessionJournal();

  const std::string& id() const { return created_.id; }
  const std::string& workspace() const { return created_.workspace; }
  const SessionStore& store() const { return *store_; }

  // Records the entries together and returns the number of the last one. Their turn numbers are the
  // journal's: it fills them in. Entries that end a turn, cancel it or concern subagents, permissions or
  // usage are on the disk when this returns, usage within a turn only at its end. Errors: InvalidArgument and
  // InvalidTransition record nothing; after a failed write (Io, NoSpaceLeft ...) every further call fails the
  // same way; SessionClosed.
  Result<std::uint64_t> commit(std::vector<LogRecord> entries);

  // Returns when the records up to `seq` are on the disk.
  Result<> awaitDurable(std::uint64_t seq);

  // InvalidTransition before the first turn. Unless it has to be on the disk `atOnce`, it is there when the
  // next record is that must not be lost.
  Result<std::string> storeBlob(std::string_view bytes, bool atOnce);
  Result<std::string> storeBlobFile(const fs::File& source, std::uint64_t size);  // not at once

  // Whether the session is on the disk.
  bool exists() const;
  SessionLogState state() const;
  // When what comes next was said, in history that is brought in.
  void setImportTime(std::uint64_t timeMs);
  // Kept with the next summary of the log; until then in memory.
  void setReportsFrom(std::optional<LogPosition> position);
  std::uint64_t updatedMs() const;  // the latest message; 0: none yet
  // SessionClosed when there is nothing to read.
  Result<LogSource> source() const;

  // Ends an open turn, says in the log that the session was closed and lets go of it. The first error, after
  // which it is closed all the same.
  Result<> close();

 private:
  enum class Phase : std::uint8_t { pending, open, failed, closed };

  SessionJournal(std::shared_ptr<SessionStore> store, SessionCreated created)
      : store_(std::move(store)), created_(std::move(created)) {}

  Result<> resume(const fs::Folder& root, const OpenOptions& options);
  Result<> usable();
  Result<> numberTurns(std::vector<LogRecord>& entries) const;
  Result<> keepForOpening(const std::vector<LogRecord>& entries, std::uint64_t timeMs);
  Result<> begin(const std::vector<LogRecord>& entries, std::uint64_t timeMs);
  Result<> append(const std::vector<LogRecord>& entries, std::uint64_t timeMs);
  Result<> encode(const std::vector<LogRecord>& entries, std::uint64_t timeMs, std::uint64_t firstSeq);
  void take(const std::vector<LogRecord>& entries, std::uint64_t timeMs, std::uint64_t firstSeq);
  void snapshotIfDue(const std::vector<LogRecord>& entries, std::uint64_t timeMs);
  Result<> broken(Error error);
  Result<> flushed(Result<> result);
  Result<> flushLater(const fs::Folder& folder, std::vector<fs::File> blobs);
  Result<fs::Folder> blobFolder() const;
  void release();
  void updateIndex();
  std::uint64_t recordTime() const;

  const std::shared_ptr<SessionStore> store_;

  mutable std::mutex mutex_;  // guards everything up to the durable part; taken before durableMutex_
  SessionCreated created_;
  Phase phase_ = Phase::pending;
  Error failure_ = Error::None;
  SessionFolder files_{.lock = fs::LockFile(fs::File())};
  SessionHost host_ = SessionHost::app;  // who has it open now
  SessionLogState state_;
  unsigned version_ = 1;
  std::optional<std::uint64_t> importMs_;
  std::uint64_t createdMs_ = 0;
  std::uint64_t updatedMs_ = 0;
  bool active_ = false;          // had a turn since it was opened
  bool messageIndexed_ = false;  // the index knows about the open turn's messages
  std::string early_;            // lines written before the first turn, for the log's beginning
  std::uint64_t end_ = 0;
  std::uint64_t snapshotEnd_ = 0;
  std::uint64_t closedLog_ = 0;
  std::uint64_t closedLogMtime_ = 0;
  std::string buffer_;                  // the lines of one commit
  std::vector<std::uint64_t> offsets_;  // and where each begins

  std::mutex durableMutex_;  // held while the log is flushed
  std::uint64_t durableSeq_ = 0;
  std::vector<fs::File> unflushedBlobs_;
  const fs::Folder* newIn_ = nullptr;  // the root, until the new folder is known to survive a power failure
  std::atomic<std::uint64_t> writtenSeq_ = 0;
  std::atomic<Error> syncFailure_ = Error::None;  // the first; for good
};

}  // namespace tarv::sessions
