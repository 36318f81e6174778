// The subagents of one session, for everybody who asks or changes something about them. Read from the
// session's log once; every change is in the log before anybody sees it.
#pragma once

#include <mutex>

#include "engine/sessions/children.h"

namespace tarv::sessions {

class Session;

struct UnreadableChild {
  std::string id;
  std::optional<std::string> agent;  // its name, when that could be read
};

// May be used by several threads at once. Lock order: the tree's lock, then the one inside.
class SessionTreeStore {
 public:
  explicit SessionTreeStore(Session& session) : session_(session) {}

  // For whoever needs the tree unchanged through several steps. The calls below don't take it.
  std::unique_lock<std::mutex> lockTree() { return std::unique_lock(treeMutex_); }

  // A copy. What the log doesn't keep is missing after a restart: instructions stand in the subagent's own
  // session, and of the work's text only its summary is left. StateTooLarge, InvalidState.
  Result<SessionTree> snapshot();

  // Makes the tree the session's, with a record for all work that began or ended. InvalidParentId;
  // InvalidState when a subagent or its active work is gone, or ended with an outcome that no run has.
  Result<> commit(SessionTree tree);

  // Left out of the tree, because the log holds nothing about them that makes sense. Told once.
  std::vector<UnreadableChild> takeUnreadable();

 private:
  Result<> load();

  Session& session_;
  std::mutex treeMutex_;
  std::mutex mutex_;  // guards what follows
  std::optional<SessionTree> cached_;
  std::vector<UnreadableChild> unreadable_;
};

}  // namespace tarv::sessions
