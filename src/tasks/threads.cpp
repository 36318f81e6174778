/*
 * Builds the list of tasks by project from the engine's session index or from rows cached in the
 * database, and changes single sessions. parse_index_records turns index entries into tasks and
 * saves the top-level ones for read_cached_threads. Both hand over to build_project_groups, which
 * settles times and titles, nests subagents, sorts and groups. The rows are saved before that
 * settling, so it is done again on each load. Writing a title and deleting a session append to the
 * same index, where a deleted mark keeps an entry out of later lists.
 */
#include "src/tasks/threads.h"

#include <set>

#include "engine/base/files/home.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/sessions/list.h"
#include "engine/sessions/remove.h"
#include "engine/sessions/saved_session.h"
#include "src/store/db.h"
#include "src/store/folios.h"
#include "src/tasks/titles.h"

namespace tarv::threads {
namespace {

sessions::SessionStore open_store() {
  return sessions::SessionStore(env::homeDir().value_or(""));
}

// Sessions that tarv runs for itself.
bool is_internal(const ThreadEntry& entry) {
  static constexpr std::string_view titles[] = {"INSTANT ", "You are Glide", "You are Tarv"};
  return paths::containsPath(resolveHomeFolder(env::homeDir().value_or(""), {"internal"}), entry.workspace) ||
         std::ranges::any_of(titles, [&](std::string_view start) { return entry.title.starts_with(start); });
}

std::optional<ThreadEntry> to_entry(const sessions::IndexedSession& session) {
  // A child without a known parent can't go below a task, and would otherwise show up as a task of
  // its own.
  if (session.deleted || (session.child && !session.parent)) return {};
  // The index holds a title as JSON text, as write_index_entry puts it there. One that doesn't
  // parse becomes empty and is left to resolve_title.
  ThreadEntry entry{.id = session.id,
                    .title = session.title ? json::parseStringValue(*session.title).value_or("") : "",
                    .workspace = session.workspace,
                    .parent = session.parent,
                    .updated = session.updated};
  return is_internal(entry) ? std::nullopt : std::optional(std::move(entry));
}

void sort_latest_first(std::vector<ThreadEntry>& entries) {
  // Stable, so entries of equal time keep the order they came in.
  std::ranges::stable_sort(entries, std::greater(), &ThreadEntry::updated);
}

// Subagents' sessions go below the task that started them; those of no listed task are left out.
std::vector<ThreadEntry> nest_children(std::vector<ThreadEntry> entries) {
  // Goes one level deep: a child of a child waits under an id that is no root's, and is dropped
  // with the map.
  std::unordered_map<std::string, std::vector<ThreadEntry>> children;
  std::vector<ThreadEntry> roots;
  for (ThreadEntry& entry : entries) {
    auto& list = entry.parent ? children[*entry.parent] : roots;
    list.push_back(std::move(entry));
  }
  for (ThreadEntry& root : roots) {
    const auto found = children.find(root.id);
    if (found == children.end()) continue;
    root.children = std::move(found->second);
    sort_latest_first(root.children);
  }
  return roots;
}

bool is_folder(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  return info && info->isFolder();
}

}  // namespace

std::vector<ProjectGroup> parse_index_records() {
  auto store = open_store();
  const auto index = sessions::currentIndex(store);
  // An unreadable index still gives a list, the one saved last.
  if (!index) return read_cached_threads();
  std::vector<ThreadEntry> entries;
  std::vector<db::ThreadRow> rows;
  for (const sessions::IndexedSession& session : index->entries()) {
    auto entry = to_entry(session);
    if (!entry) continue;
    // Just top-level tasks get a row, so the cached list shows no subagents. The row copies its
    // fields here because the entry is moved from below.
    if (!entry->parent) {
      rows.push_back({entry->id, entry->workspace, entry->title, static_cast<std::int64_t>(entry->updated)});
    }
    entries.push_back(std::move(*entry));
  }
  (void)db::save_threads(std::move(rows));
  return build_project_groups(std::move(entries));
}

std::vector<ProjectGroup> read_cached_threads() {
  std::vector<ThreadEntry> entries;
  for (db::ThreadRow& row : db::threads()) {
    entries.push_back({.id = std::move(row.id),
                       .title = std::move(row.title),
                       .workspace = std::move(row.cwd),
                       .updated = static_cast<std::uint64_t>(row.updated)});
  }
  return build_project_groups(std::move(entries));
}

std::vector<ProjectGroup> build_project_groups(std::vector<ThreadEntry> entries) {
  for (ThreadEntry& entry : entries) {
    // Times may come in different units, and the sorting below needs one.
    entry.updated = to_milliseconds(entry.updated);
    entry.title = resolve_title(entry.id, entry.title, entry.updated);
  }
  std::vector<ThreadEntry> roots = nest_children(std::move(entries));
  sort_latest_first(roots);

  const auto registry = worktrees::Registry::load();
  const auto hidden = project::hidden_projects();
  std::vector<ProjectGroup> groups;
  std::unordered_map<std::string, std::size_t> positions;  // by folder key
  // The first task of a project is its latest: its folder's spelling is the one that shows.
  const auto group_of = [&](const std::string& folder) -> ProjectGroup* {
    const std::string key = project::normalize_path(folder);
    if (std::ranges::count(hidden, key) > 0) return nullptr;
    // Notes the position a new group is about to get. A position stays right when groups grows; a
    // pointer would not.
    const auto [found, is_new] = positions.emplace(key, groups.size());
    if (is_new) groups.push_back({.path = folder, .name = project::project_display_name(folder)});
    // Good until the next call, which may add a group and move the others.
    return &groups[found->second];
  };
  for (ThreadEntry& root : roots) {
    if (ProjectGroup* group = group_of(registry.project_root_for(root.workspace)))
      group->threads.push_back(std::move(root));
  }
  // Adds projects without tasks. Coming after the tasks, a folder already listed keeps its group
  // and spelling; one that is gone from the disk is left out.
  for (const std::string& folder : db::pref_list("known_projects")) {
    if (!project::normalize_path(folder).empty() && is_folder(folder)) group_of(folder);
  }

  // Pinned ones first, then by their latest task.
  std::unordered_map<std::string, bool> pinned;
  // Looked up once for each group, as the comparison below runs many times.
  for (const ProjectGroup& group : groups) pinned[group.path] = db::project_style(group.path).pinned;
  std::ranges::stable_sort(groups, [&](const ProjectGroup& a, const ProjectGroup& b) {
    const auto rank = [&](const ProjectGroup& group) {
      // Compared from left to right, the larger first: pinned, then with tasks, then by the
      // latest. front() is the latest because the roots were sorted before they were grouped.
      // Projects without tasks tie at 0 and, if pinned alike, keep their stored order.
      return std::tuple(pinned[group.path], !group.threads.empty(),
                        group.threads.empty() ? 0 : group.threads.front().updated);
    };
    return rank(a) > rank(b);
  });
  return groups;
}

Outcome<> write_index_entry(const std::string& id, const std::string& workspace, std::string_view title,
                            std::uint64_t time_ms, std::uint64_t turns) {
  auto store = open_store();
  const auto root = store.root();
  if (!root) return told(root.error());
  const auto index = sessions::IndexFile::read(**root);
  if (!index) return told(index.error());
  const sessions::IndexedSession* known = index->find(id);
  // A title already there is left alone, and a deleted session isn't brought back. Both count as
  // success.
  if (known && (known->deleted || known->title)) return {};
  // Starting from the known entry keeps its other fields; the workspace, time and turns passed in
  // serve a new entry alone.
  sessions::IndexedSession entry = known ? *known
                                         : sessions::IndexedSession{.id = id,
                                                                    .workspace = workspace,
                                                                    .origin = workspace,
                                                                    .created = time_ms,
                                                                    .updated = time_ms,
                                                                    .turns = turns};
  // As JSON text, which to_entry parses again: quotes within a title survive the trip.
  entry.title = json::toText(json::Value(title));
  if (const auto written = store.index().append(**root, entry); !written) return told(written.error());
  return {};
}

Outcome<> delete_session(const std::string& id) {
  auto store = open_store();
  const auto root = store.root();
  if (!root) return told(root.error());
  const auto index = sessions::IndexFile::read(**root);
  if (!index) return told(index.error());
  const sessions::IndexedSession* known = index->find(id);
  sessions::IndexedSession entry = known ? *known : sessions::IndexedSession{.id = id};
  // The mark is written before anything is removed. Should a later step fail, to_entry leaves the
  // session out all the same.
  entry.deleted = true;
  entry.updated = static_cast<std::uint64_t>(clock::nowMs());
  if (const auto written = store.index().append(**root, entry); !written) return told(written.error());
  (void)db::forget_thread(id);
  folios::delete_folios(id);
  // Read before the folder goes, since removeSubagents needs the log.
  const auto saved = sessions::readSession(store, id);
  const auto folder = store.sessionFolder(id);  // also says whether it is a session's name
  // deleteTree takes the id as a path below the root, so a name that is no session's has to stop
  // here.
  if (!folder || !*folder) return {};
  if (const auto gone = fs::deleteTree(**root, id); !gone) return told(gone.error());
  if (saved) sessions::removeSubagents(store, id, saved->log);
  return {};
}

Outcome<> set_archived(std::string_view id, bool archived) {
  return db::put_in_list("archived_threads", id, archived);
}

void remember_turn_seconds(std::string_view id, std::uint64_t turn, std::uint64_t seconds) {
  (void)db::change_pref("turns:" + std::string(id), [turn, seconds](json::Value& turns) {
    // Anything but an object is replaced by an empty one, as set() needs an object. The same turn
    // again overwrites its time.
    if (!turns.object()) turns = json::Object();
    turns.set(std::to_string(turn), seconds);
  });
}

std::map<std::size_t, std::uint64_t> turn_seconds(std::string_view id) {
  std::map<std::size_t, std::uint64_t> seconds;
  const auto turns = db::read_pref("turns:" + std::string(id));
  if (!turns || !turns->object()) return seconds;
  for (const json::Member& turn : *turns->object()) {
    // Values that are no whole number are passed over. Keys are decimal text, "12" for turn 12; as
    // numbers 9 comes before 10, which it would not as text.
    if (const auto value = turn.value.unsignedInteger())
      seconds[std::strtoull(turn.key.c_str(), nullptr, 10)] = *value;
  }
  return seconds;
}

}  // namespace tarv::threads
