/*
 * Recovers a session of the previous format into a new one, or removes it along with its
 * subagents. Both hold what they work on first and don't wait for whoever has it. Recovery then
 * judges the damage, stages a new session and publishes it, while the old folder stays in place.
 * Removal hands the held folders to the trash one by one.
 */
#include "engine/sessions/conversion/previous_sessions.h"

#include <ranges>

#include "engine/sessions/conversion/convert_session.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/conversion/trash.h"
#include "engine/sessions/session_folder.h"

namespace tarv::sessions {

// False also when there is no previous store or it can't be reached, so false alone doesn't prove
// that the session can be read.
bool isPreviousDamaged(const SessionStore& store, const std::string& id) {
  const auto previous = store.previousStore();
  std::string reason;
  return previous && *previous && !openPreviousSession(**previous, id, reason);
}

Result<SessionCopy> recoverPreviousSession(const std::shared_ptr<SessionStore>& store,
                                           const std::string& id) {
  if (!isPreviousSession(*store, id)) return fail(Error::NotFound);
  const fs::Folder previous = *TRY(store->previousStore());
  // Taken before the check for damage and kept until the return, so that what is judged is also
  // what is staged.
  const auto held = TRY(holdPrevious(previous, id, 0));
  if (!held) return fail(Error::NotFound);
  if (!isPreviousDamaged(*store, id)) return fail(Error::SessionRecoveryNotNeeded);
  std::string reason;
  const StagingPlan plan{.id = newSessionId(), .opening = PreviousOpening::recover};
  const StagedSession staged = TRY(stageSession(store, previous, *held, plan, reason));
  const fs::Folder& root = *TRY(store->root());
  TRY(publishStaged(root, staged.id));
  // Until this sync, a power cut could take back the new name in the root.
  TRY(fs::sync(root));
  return SessionCopy{.id = staged.id,
                     .workspace = staged.workspace,
                     .turns = staged.turns,
                     .filesComplete = staged.leftOut.empty(),
                     .damagedTurns = {},
                     .permissionsDropped = staged.permissionsDropped};
}

Result<std::uint64_t> removePreviousSession(const SessionStore& store, const std::string& id) {
  if (!isPreviousSession(store, id)) return fail(Error::NotFound);
  const fs::Folder previous = *TRY(store.previousStore());
  bool subagentsLost = false;
  const auto tree = holdWithSubagents(previous, id, 0, subagentsLost);
  if (!tree) return fail(tree.error() == Error::SessionBusy ? Error::Busy : tree.error());
  // Subagents first: nobody finds theirs without it.
  for (const HeldPrevious& session : std::views::reverse(tree->sessions))
    if (!moveToTrash(previous, session.id, "removed")) return fail(Error::Io);
  // The tree counts the session itself: three held folders mean two subagents.
  return tree->sessions.size() - 1;
}

}  // namespace tarv::sessions
