// index.jsonl on the disk. Its writers, in all processes, take turns by index.lock; readers take no lock.
#pragma once

#include <mutex>

#include "engine/base/files/files.h"
#include "engine/sessions/index.h"

namespace tarv::sessions {

// One for each open store.
class IndexFile {
 public:
  // A missing file is an empty index.
  static Result<SessionIndex> read(const fs::Folder& root);

  // Fills in what a damaged log no longer says about its session.
  static void restoreLost(const fs::Folder& root, const std::string& id, SessionCreated& created);

  // Adds the entry's line, after what a crash left of an unfinished one is cut off. Busy when another writer
  // keeps the lock for two seconds.
  Result<> append(const fs::Folder& root, const IndexedSession& entry);

  // Replaces the file by one line for each session when it holds lines that nobody can read.
  Result<> repair(const fs::Folder& root);

 private:
  Result<> appendLocked(const fs::Folder& root, std::string_view line);
  Result<> compactIfLarge(const fs::Folder& root, std::uint64_t size);
  Result<> rewrite(const fs::Folder& root, const SessionIndex& index);
  template <class Change>
  Result<> underLock(const fs::Folder& root, Change change);

  std::mutex mutex_;
  std::uint64_t liveBytes_ = 0;  // about what one line for each session would take
};

}  // namespace tarv::sessions
