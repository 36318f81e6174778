// Which sessions there are, newest first, page by page.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

struct ListedSession {
  std::string id;
  std::string workspace;
  std::string origin;  // the workspace it was created in; may be empty
  std::optional<std::string> title;
  std::string language = "und";
  std::uint64_t createdMs = 0;
  std::uint64_t updatedMs = 0;
  std::uint64_t turns = 0;
};

ListedSession listed(const IndexedSession& entry);

// The last session of a page. Clients get it as a text and give it back for the next one.
struct ListCursor {
  std::int64_t updatedMs = 0;
  std::string id;

  bool operator==(const ListCursor&) const = default;
};
std::string writeListCursor(const ListCursor& cursor);
// InvalidListCursor for every text that writeListCursor doesn't make.
Result<ListCursor> parseListCursor(std::string_view text);

struct SessionPage {
  std::vector<ListedSession> sessions;
  std::optional<ListCursor> next;       // when there are more
  std::vector<std::string> unreadable;  // ids that can't be listed, of all workspaces
};
struct ListQuery {
  std::optional<std::string> workspace;  // only its own sessions
  std::optional<ListCursor> after;
  std::size_t limit = 100;  // 1 to 100: InvalidSessionListLimit
};
// Subagents' sessions are not listed.
Result<SessionPage> listSessions(SessionStore& store, const ListQuery& query);

// All of them at once: of every workspace, or of one.
Result<std::vector<ListedSession>> listEverySession(SessionStore& store,
                                                    const std::optional<std::string>& workspace);

// The index as the sessions' folders are now: what was missed is read from their logs, sessions whose folder
// is gone are struck off. What can be written of that is written. Given a workspace, only the logs of its
// sessions are looked at.
Result<SessionIndex> currentIndex(SessionStore& store, const std::optional<std::string>& workspace = {});

}  // namespace tarv::sessions
