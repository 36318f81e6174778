/*
 * Keeps the user's memory notes in the memories table of the app database. Listing first takes
 * over the lines of an older notes file and then reads the table, and adding goes through that
 * list to find duplicates. Text that is added or updated is trimmed and refused when it is empty
 * or looks like a secret. The remaining changes are single statements by id. Write errors reach
 * the caller, while a failed read just gives fewer notes.
 */
#include "src/memory/notes.h"

#include <set>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "src/project/folders.h"
#include "src/store/db.h"
#include "src/text/secrets.h"
#include "src/ui/unicode.h"

namespace tarv {

// Only the stored path is normalized here, so the key must already be in that form, as project_key
// gives it. An empty key matches no note.
bool MemoryNote::matches_project(std::string_view key) const {
  return scope == "project" && !key.empty() && project::normalize_path(project_path) == key;
}

namespace memory {
namespace {

using ui::trim_white_space;

Outcome<> check_content(std::string_view content) {
  if (content.empty()) return told("Memory content cannot be empty.");
  if (words::looks_like_secret(content))
    return told("Refused to store sensitive secret, API key, or token in memory.");
  return {};
}

// An error is dropped, and the notes read up to then are returned. The latest change comes first;
// equal times are ordered by the higher id.
std::vector<MemoryNote> read_notes() {
  std::vector<MemoryNote> notes;
  (void)db::app_db().read([&](sqlite::Connection& connection) -> sqlite::Result<> {
    auto rows =
        TRY(connection.query("SELECT id, scope, project_path, category, content, tags, enabled, created_ms, "
                             "updated_ms FROM memories ORDER BY updated_ms DESC, id DESC"));
    while (TRY(rows.step())) {
      // The numbers follow the order of the columns in the SELECT, so both must change together.
      notes.push_back({.id = rows.integer(0),
                       .scope = rows.text(1),
                       .project_path = rows.text(2),
                       .category = rows.text(3),
                       .content = rows.text(4),
                       .tags = rows.text(5),
                       .enabled = rows.integer(6) != 0,
                       .created_ms = rows.integer(7),
                       .updated_ms = rows.integer(8)});
    }
    return {};
  });
  return notes;
}

Outcome<MemoryNote> insert(MemoryNote note) {
  note.created_ms = note.updated_ms = clock::nowMs();
  // Shared with the closure, which therefore refers to nothing in this call's frame. The id is
  // filled in after the insert and copied to the note only when the write succeeded.
  const auto id = std::make_shared<std::int64_t>(0);
  TRY(db::app_db().write([note, id](sqlite::Connection& connection) -> sqlite::Result<> {
    TRY(connection.run(
        "INSERT INTO memories(scope, project_path, category, content, tags, enabled, created_ms, "
        "updated_ms) VALUES(?1, ?2, ?3, ?4, ?5, 1, ?6, ?7)",
        note.scope, note.project_path, note.category, note.content, note.tags, note.created_ms,
        note.updated_ms));
    *id = connection.lastId();
    return {};
  }));
  note.id = *id;
  return note;
}

// Notes were once the lines of memory.md.
void take_over_notes_file() {
  constexpr const char* done = "memory_md_migrated";
  if (db::preferences().flag(done, false)) return;
  const auto file =
      fs::ifExists(fs::readFile(fs::here, resolveHomeFolder(env::homeDir().value_or(""), {"memory.md"})));
  if (!file) return;  // tried again with the next start
  std::set<std::string> known;
  // If an earlier run ended before the flag was set, this keeps the lines it had already stored
  // from being added again.
  for (MemoryNote& note : read_notes()) known.insert(std::move(note.content));
  const std::string text = text::toValidUtf8(file->value_or(""));
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view line = trim_white_space(text::next(rest, '\n'));
    // Dashes go first, then stars, then the space behind them: "- Likes tea" and "* Likes tea"
    // both become "Likes tea". For a line of dashes alone nothing is found, and min turns that
    // into the line's length, which leaves it empty.
    line = line.substr(std::min(line.find_first_not_of('-'), line.size()));
    line = trim_white_space(line.substr(std::min(line.find_first_not_of('*'), line.size())));
    // The minimum counts bytes, not characters, so a single Chinese character of three bytes
    // passes.
    if (line.size() < 3 || line[0] == '#' || words::looks_like_secret(line) ||
        known.contains(std::string(line)))
      continue;
    const bool profile = text::startsWithIgnoreCase(line, "role:");
    (void)insert({.scope = "global", .category = profile ? "profile" : "note", .content = std::string(line)});
  }
  (void)db::set_pref(done, true);
}

}  // namespace

std::string project_key(std::string_view folder) {
  folder = trim_white_space(folder);
  // The folder is taken to its project root before it is normalized, and the result is the form
  // that matches_project compares with.
  return folder.empty() ? std::string()
                        : project::normalize_path(worktrees::Registry::load().project_root_for(folder));
}

std::vector<MemoryNote> list_memories() {
  // Without the lock two threads could both find the flag unset and add the lines twice. The
  // takeover must call read_notes and insert directly: going through add_memory would come back
  // here and lock the same mutex again.
  static std::mutex mutex;
  {
    std::lock_guard lock(mutex);
    take_over_notes_file();
  }
  return read_notes();
}

Outcome<MemoryNote> add_memory(std::string_view scope, std::string_view folder, std::string_view category,
                               std::string_view content, std::string_view tags) {
  content = trim_white_space(content);
  TRY(check_content(content));
  // Only the scope "project" with a folder yields a key. A project note with a blank folder gets
  // an empty one and is stored as global.
  const std::string key = text::equalsIgnoreCase(scope, "project") ? project_key(folder) : std::string();
  category = trim_white_space(category);
  MemoryNote note{.scope = key.empty() ? "global" : "project",
                  .project_path = key,
                  .category = std::string(category.empty() ? "note" : category),
                  .content = std::string(content),
                  .tags = std::string(trim_white_space(tags))};
  for (MemoryNote& known : list_memories()) {
    const bool same_place = known.scope == note.scope && (key.empty() || known.matches_project(key));
    // Place and category must be equal, while content is compared without regard to case: "use
    // tabs" finds "Use tabs". The known note is returned as it stands, so the tags passed in are
    // not taken over.
    if (same_place && known.category == note.category &&
        text::equalsIgnoreCase(trim_white_space(known.content), content)) {
      return std::move(known);
    }
  }
  return insert(std::move(note));
}

Outcome<> update_memory(std::int64_t id, std::string_view content, std::optional<std::string> category,
                        std::optional<std::string> tags) {
  content = trim_white_space(content);
  TRY(check_content(content));
  // The closure owns a copy of the content instead of a view into the caller's text.
  return db::app_db().write([id, content = std::string(content), category, tags,
                             now = clock::nowMs()](sqlite::Connection& connection) {
    // COALESCE keeps the stored category or tags where the new value is null. An id that isn't
    // there changes no row and is no error for SQLite.
    return connection.run(
        "UPDATE memories SET content=?1, category=COALESCE(?2, category), tags=COALESCE(?3, tags), "
        "updated_ms=?4 "
        "WHERE id=?5",
        content, category, tags, now, id);
  });
}

// Switching also renews the time of the change, which moves the note to the front of the list.
Outcome<> set_memory_enabled(std::int64_t id, bool enabled) {
  return db::app_db().write([id, enabled, now = clock::nowMs()](sqlite::Connection& connection) {
    return connection.run("UPDATE memories SET enabled=?1, updated_ms=?2 WHERE id=?3", std::int64_t{enabled},
                          now, id);
  });
}

// The row is gone for good, so a caller that offers to undo this must keep the whole note for
// restore_memory.
Outcome<> delete_memory(std::int64_t id) {
  return db::app_db().write([id](sqlite::Connection& connection) {
    return connection.run("DELETE FROM memories WHERE id=?1", id);
  });
}

Outcome<> restore_memory(const MemoryNote& note) {
  return db::app_db().write([note](sqlite::Connection& connection) {
    // Writes id and both times as they were, so the note returns to its old place in the list. A
    // row that holds the same id is replaced.
    return connection.run(
        "INSERT OR REPLACE INTO memories(id, scope, project_path, category, content, tags, enabled, "
        "created_ms, updated_ms) VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)",
        note.id, note.scope, note.project_path, note.category, note.content, note.tags,
        std::int64_t{note.enabled}, note.created_ms, note.updated_ms);
  });
}

}  // namespace memory
}  // namespace tarv
