/*
 * A session here is a folder named by its id with a session.json in it; the listing puts each
 * folder through the same check as a single id.
 */
#include "engine/sessions/older_store.h"

#include "engine/base/files/home.h"
#include "engine/base/text/text.h"

namespace tarv::sessions {

bool isInOlderStore(const SessionStore& store, std::string_view id) {
  return isSessionId(id) && !text::equalsIgnoreCase(id, "v2") &&
         fs::exists(fs::here, resolveHomeFolder(store.userHome(), {"sessions", id, "session.json"}));
}

std::vector<std::string> olderSessions(const SessionStore& store) {
  std::vector<std::string> ids;
  const auto folder = fs::openDir(fs::here, resolveHomeFolder(store.userHome(), {"sessions"}));
  // A folder that can't be opened or listed gives an empty list, not an error.
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  for (const fs::Entry& entry : entries.value_or(std::vector<fs::Entry>())) {
    if (entry.kind == fs::FileKind::folder && isInOlderStore(store, entry.name)) ids.push_back(entry.name);
  }
  return ids;
}

}  // namespace tarv::sessions
