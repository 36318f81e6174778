// The folder of one session, held by the process that writes its log.
#pragma once

#include "engine/base/files/lock_file.h"

namespace tarv::sessions {

struct SessionFolder {
  fs::Folder folder;
  fs::Folder blobs;
  fs::File log;
  fs::LockFile lock;  // the file "lock" holds the process id as long as the lock is held

  // The next process finds an empty lock file: nobody has the session open.
  void release();
};

// A random name of twelve characters.
std::string newSessionId();

// Makes a session's folder in one step: nobody sees it before its log is complete and on the disk, with
// copies of all `blobs`. That the folder itself survives a power failure, the caller sees to by flushing it
// and the root. Exists when there is one already.
Result<SessionFolder> publishFolder(const fs::Folder& root, const std::string& id, std::string_view log,
                                    const fs::Folder* blobs = nullptr);

// The same in two steps, for sessions that take long to write or appear together. Until it is published a
// folder lies in ".tmp"; what a crash leaves there, the next one of that name replaces.
Result<SessionFolder> stageFolder(const fs::Folder& root, const std::string& id, std::string_view log,
                                  const fs::Folder* blobs = nullptr);
Result<> publishStaged(const fs::Folder& root, const std::string& id);
Result<> discardStaged(const fs::Folder& root, const std::string& id);

// Deletes a session's folder: gone at once, or still whole after a crash. Busy when somebody has it open,
// NotFound.
Result<> removeFolder(const fs::Folder& root, const std::string& id);

// Waits up to `waitMs` for another process to let go of it: Busy. NotFound.
Result<SessionFolder> openFolder(const fs::Folder& root, const std::string& id, std::int64_t waitMs);

struct Liveness {
  bool live = false;  // some process has the session open
  std::optional<std::uint64_t> pid;
};
// Doesn't get in the way of a process that is just opening the session.
Result<Liveness> probeLive(const fs::Folder& root, std::string_view id);

}  // namespace tarv::sessions
