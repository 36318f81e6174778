#include "engine/sessions/remove.h"

#include "engine/base/system/trace.h"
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

std::uint64_t removeAgents(SessionStore& store, const std::vector<ChildRecord>& agents) {
  std::uint64_t removed = 0;
  for (const ChildRecord& agent : agents) {
    const auto saved = readSession(store, agent.id);
    const bool known = saved && saved->log.created.child;
    if (!removeOne(store, agent.id)) continue;
    removed += 1 + (known ? removeAgents(store, saved->log.state.children) : 0);
  }
  return removed;
}

}  // namespace

Result<std::uint64_t> removeSession(SessionStore& store, const std::string& id) {
  if (!TRY(store.sessionFolder(id))) return fail(Error::NotFound);
  const auto saved = readSession(store, id);  // a log that can't be read is no reason to keep it
  if (saved && saved->log.created.child) return fail(Error::NotFound);
  TRY(removeOne(store, id));
  return saved ? removeAgents(store, saved->log.state.children) : 0;
}

}  // namespace tarv::sessions
