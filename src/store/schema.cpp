/*
 * Brings a database up to the newest tables, and copies rows from one such database to another.
 * The table schema_version holds one number, which is both the count of steps done and the index
 * of the next one in `steps`. migrate runs each step in a transaction together with the new
 * number, so a file is never left between two versions. copy_all needs the tables in the target,
 * so migrate has to run on it first.
 */
#include "src/store/schema.h"

#include "engine/base/json/json.h"

namespace tarv::db {
namespace {

// The second parameter is unused, but the steps share one signature so that they fit in one array.
// A file that is past this step never runs it again: a later change to these tables needs a new
// step at the end of `steps`, not an edit here.
sqlite::Result<> create_app_tables(sqlite::Connection& connection, std::string_view) {
  return connection.runAll(R"(
    CREATE TABLE IF NOT EXISTS prefs(key TEXT PRIMARY KEY, value TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS projects(path TEXT PRIMARY KEY, icon TEXT, color INTEGER NOT NULL DEFAULT 0,
      pinned INTEGER NOT NULL DEFAULT 0, last_used INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE IF NOT EXISTS threads(id TEXT PRIMARY KEY, cwd TEXT NOT NULL, title TEXT NOT NULL,
      updated INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX IF NOT EXISTS threads_cwd ON threads(cwd);
    CREATE TABLE IF NOT EXISTS drafts(cwd TEXT PRIMARY KEY, text TEXT NOT NULL,
      updated INTEGER NOT NULL DEFAULT 0);)");
}

sqlite::Result<> take_over_older_state(sqlite::Connection& connection, std::string_view older_state) {
  const auto state = json::parseObject(older_state);
  // Empty or unreadable older text counts as a finished step. An error here would keep migrate
  // from ever getting to the steps behind it.
  if (!state) return {};
  for (const char* key : {"onboarded", "notifications", "language"}) {
    if (const json::Value* value = state->find(key)) {
      // Values are stored as JSON text, so a string keeps its quotes. A key that already has a row
      // keeps its value.
      TRY(connection.run("INSERT OR IGNORE INTO prefs(key, value) VALUES(?1, ?2)", std::string_view(key),
                         json::toText(*value)));
    }
  }
  const json::Value* projects = state->find("projects");
  if (!projects || !projects->object()) return {};
  for (const json::Member& project : *projects->object()) {
    const std::string* icon = json::stringMember(project.value, "icon");
    const json::Value* color = project.value.find("color");
    // The member's key is the project's path. A missing icon is bound as NULL, and a color that is
    // missing or no unsigned number becomes 0.
    TRY(
        connection.run("INSERT OR IGNORE INTO projects(path, icon, color, pinned, last_used) "
                       "VALUES(?1, ?2, ?3, 0, 0)",
                       project.key, icon ? std::optional(*icon) : std::nullopt,
                       static_cast<std::int64_t>(color ? color->unsignedInteger().value_or(0) : 0)));
  }
  return {};
}

// AUTOINCREMENT keeps the id of a deleted row from being given out again.
sqlite::Result<> create_memories(sqlite::Connection& connection, std::string_view) {
  return connection.runAll(R"(
    CREATE TABLE IF NOT EXISTS memories(id INTEGER PRIMARY KEY AUTOINCREMENT,
      scope TEXT NOT NULL DEFAULT 'global', project_path TEXT NOT NULL DEFAULT '',
      category TEXT NOT NULL DEFAULT 'note', content TEXT NOT NULL, tags TEXT NOT NULL DEFAULT '',
      enabled INTEGER NOT NULL DEFAULT 1, created_ms INTEGER NOT NULL DEFAULT 0,
      updated_ms INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX IF NOT EXISTS memories_scope_project ON memories(scope, project_path);)");
}

// parent_id, page_id and db_id are plain integers without REFERENCES, so foreign_keys=ON does not
// check them, and deleting a page leaves the rows that name it. Columns ending in _json hold JSON
// arrays as text.
sqlite::Result<> create_attention(sqlite::Connection& connection, std::string_view) {
  return connection.runAll(R"(
    CREATE TABLE IF NOT EXISTS attention_pages(id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL,
      icon TEXT NOT NULL DEFAULT 'file', parent_id INTEGER, content_md TEXT NOT NULL DEFAULT '',
      pinned INTEGER NOT NULL DEFAULT 0, updated_ms INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE IF NOT EXISTS attention_tasks(id INTEGER PRIMARY KEY AUTOINCREMENT, title TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'todo', priority TEXT NOT NULL DEFAULT 'medium', page_id INTEGER,
      due_date TEXT NOT NULL DEFAULT '', tags TEXT NOT NULL DEFAULT '', notes TEXT NOT NULL DEFAULT '',
      created_by TEXT NOT NULL DEFAULT 'user', updated_ms INTEGER NOT NULL DEFAULT 0);
    CREATE TABLE IF NOT EXISTS attention_databases(id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL,
      columns_json TEXT NOT NULL DEFAULT '["Item","Owner","Status"]',
      view_mode TEXT NOT NULL DEFAULT 'table');
    CREATE TABLE IF NOT EXISTS attention_rows(id INTEGER PRIMARY KEY AUTOINCREMENT, db_id INTEGER NOT NULL,
      cells_json TEXT NOT NULL DEFAULT '[]', status TEXT NOT NULL DEFAULT 'Todo',
      updated_ms INTEGER NOT NULL DEFAULT 0);
    CREATE INDEX IF NOT EXISTS attention_rows_db ON attention_rows(db_id);)");
}

// The nth brings a file from version n to the next.
constexpr sqlite::Result<> (*steps[])(sqlite::Connection&, std::string_view) = {
    create_app_tables, take_over_older_state, create_memories, create_attention};

// MAX over an empty table gives one row with NULL, which COALESCE turns into 0: a new file starts
// with the first step.
sqlite::Result<std::size_t> read_version(sqlite::Connection& connection) {
  auto row = TRY(connection.query("SELECT COALESCE(MAX(version), 0) FROM schema_version"));
  TRY(row.step());
  return static_cast<std::size_t>(row.integer(0));
}

}  // namespace

sqlite::Result<> migrate(sqlite::Connection& connection, std::string_view older_state) {
  // These run outside a transaction, where SQLite would refuse to change the journal mode and
  // would ignore foreign_keys. synchronous and foreign_keys hold for this connection only, so they
  // are set even when the file is up to date.
  TRY(
      connection.runAll("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; PRAGMA foreign_keys=ON;"
                        "CREATE TABLE IF NOT EXISTS schema_version(version INTEGER NOT NULL)"));
  // Read without a write lock first, so a file that is up to date costs no waiting. A number above
  // the count of steps ends the loop as well.
  while (TRY(read_version(connection)) < std::size(steps)) {
    auto transaction = TRY(sqlite::Transaction::begin(connection));
    const std::size_t version = TRY(read_version(connection));  // another window may have been faster
    // Leaving the loop destroys the open transaction, which rolls back; nothing was written in it.
    if (version >= std::size(steps)) break;
    // On an error TRY returns, and the transaction's destructor undoes what the step did. The
    // number stays, so the next start tries the same step again.
    TRY(steps[version](connection, older_state));
    TRY(connection.run("DELETE FROM schema_version"));
    // The number of steps done: after steps[0] the table holds 1. The DELETE before it keeps it to
    // a single row.
    TRY(connection.run("INSERT INTO schema_version(version) VALUES(?1)",
                       static_cast<std::int64_t>(version + 1)));
    TRY(transaction.commit());
  }
  return {};
}

// The INSERTs name no columns, so each SELECT must list them in the order of its CREATE TABLE. A
// new column has to be added to both texts, or the INSERT can't be prepared and copyRows skips
// that table in silence. Rows already in the target win over copied ones. The table threads is not
// copied.
void copy_all(sqlite::Connection& from, sqlite::Connection& to) {
  to.copyRows(from, "SELECT key, value FROM prefs", "INSERT OR IGNORE INTO prefs VALUES(?1, ?2)");
  to.copyRows(from, "SELECT path, icon, color, pinned, last_used FROM projects",
              "INSERT OR IGNORE INTO projects VALUES(?1, ?2, ?3, ?4, ?5)");
  to.copyRows(from, "SELECT cwd, text, updated FROM drafts",
              "INSERT OR IGNORE INTO drafts VALUES(?1, ?2, ?3)");
  to.copyRows(from,
              "SELECT id, scope, project_path, category, content, tags, enabled, created_ms, updated_ms "
              "FROM memories",
              "INSERT OR IGNORE INTO memories VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9)");
  // Ids are copied unchanged, so that parent_id, page_id and db_id still point to the same rows.
  to.copyRows(from, "SELECT id, title, icon, parent_id, content_md, pinned, updated_ms FROM attention_pages",
              "INSERT OR IGNORE INTO attention_pages VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7)");
  to.copyRows(from,
              "SELECT id, title, status, priority, page_id, due_date, tags, notes, created_by, updated_ms "
              "FROM attention_tasks",
              "INSERT OR IGNORE INTO attention_tasks VALUES(?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)");
  to.copyRows(from, "SELECT id, name, columns_json, view_mode FROM attention_databases",
              "INSERT OR IGNORE INTO attention_databases VALUES(?1, ?2, ?3, ?4)");
  to.copyRows(from, "SELECT id, db_id, cells_json, status, updated_ms FROM attention_rows",
              "INSERT OR IGNORE INTO attention_rows VALUES(?1, ?2, ?3, ?4, ?5)");
}

}  // namespace tarv::db
