// Which model each subagent works with.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/conversation/provider.h"

namespace tarv {

namespace sessions {
class SessionStore;
}

// By the id of the subagent's session. May be used by several threads.
class ChildBindingMap {
 public:
  void putEntry(std::string id, SessionBinding binding, bool onlyIfAbsent = false);
  // Its parent's choice where none is known.
  SessionBinding lookup(std::string_view id, const SessionBinding& parents) const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, SessionBinding, std::less<>> entries_;
};

namespace subagents {

// The choice that the subagent's own session keeps; before its first turn, what the map says.
// InvalidSessionFormat for a session without one.
Result<SessionBinding> reopenSubagentSession(const ChildBindingMap& bindings, sessions::SessionStore& store,
                                             std::string_view id, const SessionBinding& parents);

}  // namespace subagents
}  // namespace tarv
