// A session of the previous format together with its subagents, held so that no other tarv changes them.
#pragma once

#include "engine/base/files/lock_file.h"
#include "engine/sessions/children.h"

namespace tarv::sessions {

// As long as it lives, the session is nobody else's.
struct HeldPrevious {
  std::string id;
  fs::Folder folder;
  fs::LockFile lock;
};

// SessionBusy when another tarv keeps it for `waitMs`. Nothing when there is no such session, or it went away
// meanwhile.
Result<std::optional<HeldPrevious>> holdPrevious(const fs::Folder& previous, const std::string& id,
                                                 std::int64_t waitMs);

struct PreviousTree {
  std::vector<HeldPrevious> sessions;   // its own first, then those of its subagents
  std::vector<std::string> missing;     // subagents whose folders are gone
  std::vector<std::string> unreadable;  // or can't be opened: links, or another user's
  SessionTree records;                  // what the session knows of its subagents; not of all, perhaps
};

// Only its direct subagents. SessionNotFound, SessionBusy after `waitMs`, InvalidSessionFormat with the
// reason as a sentence.
Result<PreviousTree> holdPreviousTree(const fs::Folder& previous, const std::string& id, std::int64_t waitMs,
                                      std::string& reason);

}  // namespace tarv::sessions
