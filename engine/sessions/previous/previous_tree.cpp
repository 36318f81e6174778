/*
 * Locks a previous session, or one together with its children, so that others who respect the lock
 * leave the folders alone meanwhile. holdPrevious opens a folder, takes its lock and then makes
 * sure that the name still leads to that folder. holdPreviousTree does this for the root, reads
 * the children from it and sorts each into held, missing or unreadable.
 */
#include "engine/sessions/previous/previous_tree.h"

#include <algorithm>

#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/sessions/previous/child_records.h"
#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {

// An empty result means that there is no such session, also when it vanished while the lock was
// awaited. Errors are kept for sessions that are there but can't be held.
Result<std::optional<HeldPrevious>> holdPrevious(const fs::Folder& previous, const std::string& id,
                                                 std::int64_t waitMs) {
  if (!isPreviousId(id)) return fail(Error::InvalidSessionId);
  auto folder = fs::open(previous, id, {.folder = true, .followLinks = false});
  if (!folder && folder.error() == Error::FileNotFound) return std::nullopt;
  if (!folder) return fail(folder.error() == Error::NotDir ? Error::SessionPathUnsafe : folder.error());
  auto lock = fs::acquireLockFile(*folder, "session.lock", waitMs, {.ownerOnly = false});
  if (!lock && lock.error() == Error::FileNotFound) return std::nullopt;
  if (!lock) return fail(lock.error() == Error::LockBusy ? Error::SessionBusy : lock.error());

  // Whoever had the lock before may have moved the folder away.
  const auto named = fs::statPath(previous, id);
  const fs::FileInfo held = TRY(fs::statFile(*folder));
  if (!named && named.error() != Error::FileNotFound) return fail(named.error());
  // An open folder stays open when it is renamed, so the lock may belong to one that is no longer
  // found under this id. Comparing the ids of both shows that, even if a new folder has taken the
  // name.
  if (!named || !named->isFolder() || named->id != held.id) {
    log::trace("convert", "event=session_gone session={}", id);
    return std::nullopt;
  }
  return HeldPrevious{id, std::move(*folder), std::move(*lock)};
}

Result<PreviousTree> holdPreviousTree(const fs::Folder& previous, const std::string& id, std::int64_t waitMs,
                                      std::string& reason) {
  // One deadline for the whole tree: if the root takes 2 of 5 seconds, the children share the
  // remaining 3. Once it has passed, they are tried with a wait of 0.
  const std::int64_t deadline = clock::monotonicMs() + waitMs;
  std::optional<HeldPrevious> root = TRY(holdPrevious(previous, id, waitMs));
  if (!root) return fail(Error::SessionNotFound);
  // The list of children is read only with the root held.
  PreviousChildren children = TRY(readPreviousChildren(root->folder, id, reason));
  PreviousTree tree{.records = {id, std::move(children.nodes)}};
  tree.sessions.push_back(std::move(*root));
  for (const std::string& child : children.ids) {
    const auto isHeld = [&](const HeldPrevious& session) { return session.id == child; };
    // A child that is already held, or the root itself, must not be locked a second time.
    if (std::ranges::any_of(tree.sessions, isHeld)) continue;
    const std::int64_t left = std::max<std::int64_t>(deadline - clock::monotonicMs(), 0);
    auto held = holdPrevious(previous, child, left);
    const bool isUnreadable =
        !held && (held.error() == Error::AccessDenied || held.error() == Error::SessionPathUnsafe ||
                  held.error() == Error::DurablePathUnsafe);
    // Any other error, such as SessionBusy, gives up the whole tree.
    if (!held && !isUnreadable) return fail(held.error());
    if (isUnreadable)
      tree.unreadable.push_back(child);
    else if (*held)
      tree.sessions.push_back(std::move(**held));
    else
      tree.missing.push_back(child);
  }
  return tree;
}

}  // namespace tarv::sessions
