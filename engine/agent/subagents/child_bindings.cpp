/*
 * Finds a subagent's model choice: in the log of its own session if that has a folder, else in a
 * map in memory, else the parent's.
 */
#include "engine/agent/subagents/child_bindings.h"

#include "engine/base/system/trace.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/store.h"
#include "engine/sessions/stored_values.h"

namespace tarv {

void ChildBindingMap::putEntry(std::string id, SessionBinding binding, bool onlyIfAbsent) {
  const std::lock_guard lock(mutex_);
  const auto [entry, isNew] = entries_.try_emplace(std::move(id));
  // `try_emplace` leaves an existing entry as it is, so with `onlyIfAbsent` the earlier choice
  // stays.
  if (isNew || !onlyIfAbsent) entry->second = std::move(binding);
}

SessionBinding ChildBindingMap::lookup(std::string_view id, const SessionBinding& parents) const {
  const std::lock_guard lock(mutex_);
  const auto entry = entries_.find(id);
  if (entry != entries_.end()) return entry->second;
  log::trace("agent", "no model choice known of subagent {}: its parent's", id);
  return parents;
}

Result<SessionBinding> subagents::reopenSubagentSession(const ChildBindingMap& bindings,
                                                        sessions::SessionStore& store, std::string_view id,
                                                        const SessionBinding& parents) {
  const auto folder = TRY(store.sessionFolder(id));
  // Only a missing folder leads to the map. A session that can't be opened or read returns its
  // error, so a subagent never changes to its parent's model because of a damaged log.
  if (!folder) return bindings.lookup(id, parents);
  const fs::File log = TRY(fs::openFile(*folder, "log.jsonl"));
  const sessions::LoadedLog loaded = TRY(sessions::loadSessionLog(log));
  const auto& stored = loaded.state.value(sessions::SetKey::prefs);
  if (!stored) return fail(Error::InvalidSessionFormat);
  return TRY(sessions::parseBinding(*stored)).binding;
}

}  // namespace tarv
