#include "engine/sessions/remove.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/conversion/previous_sessions.h"
#include "engine/sessions/line.h"
#include "engine/sessions/saved_session.h"
#include "engine/sessions/session_folder.h"
#include "engine/sessions/tool_files.h"

namespace tarv::sessions {
namespace {

Result<> removeOne(SessionStore& store, const std::string& id) {
  TRY(removeFolder(*TRY(store.root()), id));
  store.updateIndex({.id = id, .updated = lineTime(), .deleted = true});
  if (const auto removed = removeToolFiles(store, id); !removed)
    log::trace("session", "event=tool_files_left session={} error={}", id, errorName(removed.error()));
  return {};
}

}  // namespace

// A fork whose first record is lost seems to have the subagents of its source, too: those stay.
std::uint64_t removeSubagents(SessionStore& store, const std::string& id, const LoadedLog& log) {
  const bool damaged = log.created.id.empty();
  std::uint64_t removed = 0;
  for (const ChildRecord& agent : log.state.children) {
    const auto saved = readSession(store, agent.id);
    const bool known = saved && saved->log.created.child;
    const auto parent = saved ? saved->log.created.parent : std::nullopt;
    if (parent ? *parent != id : damaged) continue;
    if (!removeOne(store, agent.id)) continue;
    removed += 1 + (known ? removeSubagents(store, agent.id, saved->log) : 0);
  }
  return removed;
}

Result<std::uint64_t> removeSession(SessionStore& store, const std::string& id) {
  if (!TRY(store.sessionFolder(id))) return removePreviousSession(store, id);
  const auto saved = readSession(store, id);  // a log that can't be read is no reason to keep it
  if (saved && saved->log.created.child) return fail(Error::NotFound);
  TRY(removeOne(store, id));
  (void)removePreviousSession(store, id);  // what a conversion had to leave there
  return saved ? removeSubagents(store, id, saved->log) : 0;
}

}  // namespace tarv::sessions
