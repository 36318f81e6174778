/*
 * Lists sessions from the index after bringing it up to date with the folders on disk.
 * currentIndex reads the index and the state of the logs, compares the two, and reads again just
 * those logs that differ or that the index doesn't know; what it learns goes into the index in
 * memory and, while that works, into the file. Both list functions then filter and sort the result
 * through newestFirst and turn entries into rows. Cursors use the same order as the sort, so a
 * page goes on where the last one ended.
 */
#include "engine/sessions/list.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/line.h"
#include "engine/sessions/log_load.h"
#include "engine/sessions/store_error.h"
#include "native/threads.h"

namespace tarv::sessions {
namespace {

constexpr fs::OpenOptions asFolder{.folder = true, .followLinks = false};

std::uint64_t toMs(std::int64_t nanoseconds) {
  // Whole milliseconds, as the index stores them: 1'999'999 ns becomes 1. Times before 1970 become
  // 0.
  return static_cast<std::uint64_t>(std::max<std::int64_t>(nanoseconds / 1'000'000, 0));
}

// The store's folders, sorted by name, and the state of the log in each.
struct StoredLogs {
  std::vector<fs::Entry> folders;
  // logs[i] belongs to folders[i]. It is empty when the folder has no regular log.jsonl or its
  // state can't be read.
  std::vector<std::optional<fs::FileInfo>> logs;

  // Null: the session has no folder.
  const std::optional<fs::FileInfo>* find(std::string_view id) const {
    // The binary search needs the folders in name order, so nothing may reorder them after
    // findLogs.
    const auto folder = std::ranges::lower_bound(folders, id, {}, &fs::Entry::name);
    return folder == folders.end() || folder->name != id ? nullptr : &logs[folder - folders.begin()];
  }
};

// Of thousands of sessions, several threads look at a share each.
Result<StoredLogs> findLogs(const fs::Folder& root) {
  StoredLogs found{.folders = TRY(named(fs::list(root))), .logs = {}};
  std::erase_if(found.folders, [](const fs::Entry& entry) { return entry.kind != fs::FileKind::folder; });
  found.logs.resize(found.folders.size());
  // At most four shares, none planned below 1000 folders. 1000 folders stay on this thread; 3000
  // give shares of 1000 and two more threads; 8000 give shares of 2001 and three more.
  const std::size_t share = std::max<std::size_t>(found.folders.size() / 4 + 1, 1000);
  const auto look = [&](std::size_t from) {
    // No lock is needed: the shares don't overlap, and logs got its full size before the threads
    // started.
    for (std::size_t i = from; i < std::min(from + share, found.folders.size()); ++i) {
      const auto log = fs::statPath(root, found.folders[i].name + "/log.jsonl");
      if (log && log->isFile()) found.logs[i] = *log;
    }
  };
  {
    // The threads are joined at the end of this block, before found is returned.
    std::vector<std::jthread> others;
    for (std::size_t from = share; from < found.folders.size(); from += share)
      others.push_back(native::threadOrHere([&look, from] { look(from); }));
    look(0);
  }
  return found;
}

// Both at once where there is much of both.
Result<std::pair<SessionIndex, StoredLogs>> readStore(const fs::Folder& root) {
  constexpr std::uint64_t large = 1 << 20;
  const auto file = fs::statPath(root, "index.jsonl");
  // Below 1 MiB, or without an index file, one after the other is enough.
  if (!file || file->size < large) {
    SessionIndex index = TRY(IndexFile::read(root));
    return std::pair(std::move(index), TRY(findLogs(root)));
  }
  // Start values that both reads replace; the join at the end of the block makes logs ready for
  // use.
  Result<StoredLogs> logs = fail(Error::Io);
  Result<SessionIndex> index = fail(Error::Io);
  {
    const std::jthread beside = native::threadOrHere([&] { logs = findLogs(root); });
    index = IndexFile::read(root);
  }
  return std::pair(TRY(std::move(index)), TRY(std::move(logs)));
}

// Newest first; of one time, the greater id first.
bool isBefore(const ListCursor& a, const ListCursor& b) {
  // Ids break ties, so sessions of the same millisecond have a fixed order and a cursor falls
  // between two rows, not into a group.
  return a.updatedMs != b.updatedMs ? a.updatedMs > b.updatedMs : a.id > b.id;
}

ListCursor cursorOf(const IndexedSession& entry) {
  return {static_cast<std::int64_t>(entry.updated), entry.id};
}

std::vector<const IndexedSession*> newestFirst(const SessionIndex& index,
                                               const std::optional<std::string>& workspace) {
  // The pointers lead into the index, which must outlive them and stay unchanged meanwhile.
  std::vector<const IndexedSession*> found;
  for (const IndexedSession& entry : index.entries())
    if (!entry.deleted && !entry.child && (!workspace || entry.workspace == *workspace))
      found.push_back(&entry);
  std::ranges::sort(found, isBefore, [](const IndexedSession* entry) { return cursorOf(*entry); });
  return found;
}

// What the index holds of a session, read from its log. NotFound, Corrupt, file errors.
Result<IndexedSession> summarizeSession(const fs::Folder& root, const std::string& id) {
  // The id becomes part of a path, so its form is checked before anything is opened.
  if (!isSessionId(id)) return fail(Error::NotFound);
  fs::Folder folder = TRY(named(fs::open(root, id, asFolder), lookupFailure));
  fs::File log = TRY(named(fs::openRegularFile(folder, "log.jsonl"), lookupFailure));
  // Taken before the log is read: if the log grows meanwhile, its size differs from the one noted
  // here, and the next currentIndex reads it again.
  fs::FileInfo info = TRY(named(fs::statFile(log)));
  LoadedLog loaded = TRY(loadSessionLog(log));
  IndexedSession entry{.id = id,
                       .workspace = loaded.state.text(SetKey::workspace).value_or(loaded.created.workspace),
                       .origin = loaded.created.workspace,
                       .title = loaded.state.value(SetKey::title),
                       .language = loaded.state.value(SetKey::language),
                       .parent = loaded.created.parent,
                       .created = loaded.createdMs,
                       .updated = loaded.updatedMs,
                       .turns = loaded.state.turns(),
                       .log = info.size,
                       .logMtime = toMs(info.modifiedNs),
                       .child = loaded.created.child,
                       .host = loaded.created.host};
  return entry;
}

}  // namespace

ListedSession listed(const IndexedSession& entry) {
  ListedSession row{.id = entry.id,
                    .workspace = entry.workspace,
                    .origin = entry.origin.value_or(""),
                    .createdMs = entry.created,
                    .updatedMs = entry.updated,
                    .turns = entry.turns};
  // The entry holds title and language as JSON strings. An empty title counts as none, and a
  // language that can't be parsed leaves the row's "und".
  if (entry.title) row.title = json::parseStringValue(*entry.title);
  if (row.title && row.title->empty()) row.title.reset();
  if (auto language = entry.language ? json::parseStringValue(*entry.language) : std::nullopt)
    row.language = *language;
  return row;
}

std::string writeListCursor(const ListCursor& cursor) {
  return fmt::format("v1:{}:{}", cursor.updatedMs, cursor.id);
}

Result<ListCursor> parseListCursor(std::string_view text) {
  std::string_view rest = text;
  std::string_view version = text::next(rest, ':');
  std::string_view time = text::next(rest, ':');
  ListCursor cursor{.id = std::string(rest)};
  auto [end, error] = std::from_chars(time.data(), time.data() + time.size(), cursor.updatedMs);
  bool named =
      text::isName(rest, 255, "_-.") && rest != "." && rest != ".." && !text::equalsIgnoreCase(rest, "v2");
  // Writing the cursor again catches what from_chars lets through: "v1:05:a" and "v1:5x:a" both
  // parse as 5 but come back as "v1:5:a".
  if (version != "v1" || error != std::errc{} || !named || writeListCursor(cursor) != text)
    return fail(Error::InvalidListCursor);
  return cursor;
}

Result<SessionIndex> currentIndex(SessionStore& store, const std::optional<std::string>& workspace) {
  const fs::Folder* root = TRY(store.existingRoot());
  if (!root) {
    SessionIndex earlier;
    addPreviousSessions(store, earlier);
    return earlier;
  }
  auto [index, logs] = TRY(readStore(*root));
  // Bad lines cause a repair of the file. If that fails, the listing goes on with what could be
  // read.
  if (index.skipped > 0)
    if (auto repaired = store.index().repair(*root); !repaired)
      log::trace("session", "event=index_stale error={}", errorName(repaired.error()));

  std::vector<std::string> changed;  // their logs say more than the index
  std::vector<std::string> away;     // a folder that isn't there may come back: the index keeps it
  // Missing folders are gathered for all workspaces, changed logs just for the one asked for. An
  // entry whose folder is there without a readable log state goes into neither list and stays as
  // it is.
  for (const IndexedSession& entry : index.entries()) {
    if (entry.deleted || entry.child) continue;
    const std::optional<fs::FileInfo>* log = logs.find(entry.id);
    if (!log)
      away.push_back(entry.id);
    else if ((!workspace || entry.workspace == *workspace) && *log &&
             ((*log)->size != entry.log || toMs((*log)->modifiedNs) != entry.logMtime))
      changed.push_back(entry.id);
  }
  // A session whose first index line was lost with the process that wrote it, or that was struck off while
  // its folder was away.
  for (const fs::Entry& folder : logs.folders) {
    const IndexedSession* known = index.find(folder.name);
    // Not limited to the workspace, since that of an unknown session is known only once its log is
    // read; newestFirst filters later.
    if ((known && !known->deleted) || !isSessionId(folder.name)) continue;
    // A put line after a deletion doesn't revive an entry, so the old one has to go before the
    // session is put again.
    if (known) index.forget(folder.name);
    changed.push_back(folder.name);
  }

  bool writable = true;  // a busy index is waited for once
  for (const std::string& id : changed) {
    auto entry = summarizeSession(*root, id);
    if (!entry) {
      log::trace("session", "event=index_unreadable session={} error={}", id, errorName(entry.error()));
      // A session the index already knows stays listed with its old values, and one whose log has
      // vanished meanwhile isn't reported.
      if (!index.find(id) && entry.error() != Error::NotFound) index.unreadable.push_back(id);
      continue;
    }
    if (const IndexedSession* known = index.find(id); known && entry->workspace.empty()) {
      entry->workspace = known->workspace;  // the log has lost it
      entry->origin = known->origin;
      entry->parent = known->parent;
      entry->child = known->child;
    }
    index.put(*entry);
    // After the first failed write the rest are skipped, but put has already updated the index in
    // memory. find is used so that the stored entry is what gets written.
    writable = writable && store.updateIndex(*index.find(id));
  }
  for (const std::string& id : away) index.remove(id);
  // Where a folder counts the folders in it, one look shows that the store is alone there.
  const auto around = fs::statPath(*root, "..");
  // Such a folder has two links of its own and one for each folder in it, so 3 means that the
  // store is the only one. Any other count, or none, leads to the full look.
  if (!around || around->links != 3) addPreviousSessions(store, index, away);
  return index;
}

Result<SessionPage> listSessions(SessionStore& store, const ListQuery& query) {
  if (query.limit < 1 || query.limit > 100) return fail(Error::InvalidSessionListLimit);
  const SessionIndex index = TRY(currentIndex(store, query.workspace));
  SessionPage page{.unreadable = index.unreadable};
  for (const IndexedSession* entry : newestFirst(index, query.workspace)) {
    // The cursor's own row is skipped too, as it isn't before itself. The session it names need
    // not exist any more; its place in the order is enough.
    if (query.after && !isBefore(*query.after, cursorOf(*entry))) continue;
    // Tested before adding a row, so next is set only when a further session exists: two sessions
    // with a limit of 2 give none.
    if (page.sessions.size() == query.limit) {
      page.next =
          ListCursor{static_cast<std::int64_t>(page.sessions.back().updatedMs), page.sessions.back().id};
      break;
    }
    page.sessions.push_back(listed(*entry));
  }
  return page;
}

Result<std::vector<ListedSession>> listEverySession(SessionStore& store,
                                                    const std::optional<std::string>& workspace) {
  const SessionIndex index = TRY(currentIndex(store, workspace));
  std::vector<ListedSession> sessions;
  for (const IndexedSession* entry : newestFirst(index, workspace)) sessions.push_back(listed(*entry));
  return sessions;
}

}  // namespace tarv::sessions
