/*
 * Puts preferences, drafts, project looks and the task list into SQL on the process's AppDb. Most
 * getters copy from its cache; setters hand write one closure for the tables and, where the data
 * is cached, a second that runs only after the first succeeded. The first owns copies of its
 * arguments because AppDb may keep it and run it again later, while the second may refer to the
 * caller's. Task rows have no cache and are read through the connection.
 */
#include "src/store/db.h"

#include "engine/base/system/clock.h"

namespace tarv::db {
namespace {

// Returns a copy, since a reference into the cache would outlive the lock that look holds.
template <class Map>
std::optional<typename Map::mapped_type> find(const Map& map, std::string_view key) {
  const auto found = map.find(key);
  return found == map.end() ? std::nullopt : std::optional(found->second);
}

sqlite::Result<> store_pref(sqlite::Connection& connection, std::string_view key, const json::Value& value) {
  return connection.run(
      "INSERT INTO prefs(key, value) VALUES(?1, ?2) ON CONFLICT(key) DO UPDATE SET value=excluded.value", key,
      json::toText(value));
}

class AppPreferences : public Preferences {
 public:
  std::optional<json::Value> get(std::string_view key) const override { return get_pref(key); }
  Result<> set(std::string_view key, json::Value value) override {
    // The text of the failure is lost here: the toolkit's interface carries only an error code.
    return set_pref(key, std::move(value)) ? Result<>() : fail(Error::InputOutput);
  }
};

}  // namespace

std::optional<json::Value> get_pref(std::string_view key) {
  return app_db().look([&](const Cache& cache) { return find(cache.prefs, key); });
}

// A missing row, a text that isn't JSON and a failed query all give nullopt.
std::optional<json::Value> read_pref(std::string_view key) {
  std::optional<json::Value> value;
  (void)app_db().read([&](sqlite::Connection& connection) -> sqlite::Result<> {
    auto row = TRY(connection.query("SELECT value FROM prefs WHERE key=?1", key));
    if (!TRY(row.step())) return {};
    if (auto parsed = json::parse(row.text(0))) value = std::move(*parsed);
    return {};
  });
  return value;
}

Outcome<> set_pref(std::string_view key, json::Value value) {
  // The value is copied, not moved, because the cache closure needs it as well.
  return app_db().write([key = std::string(key), value](
                            sqlite::Connection& connection) { return store_pref(connection, key, value); },
                        [&](Cache& cache) { cache.prefs[std::string(key)] = value; });
}

Outcome<> change_pref(std::string_view key, const std::function<void(json::Value&)>& change) {
  // Carries the value from the table closure to the cache closure. It is shared because the first
  // may run again after this function has returned; for the same reason `change` must not refer to
  // the caller's locals.
  const auto result = std::make_shared<json::Value>();
  return app_db().write(
      [key = std::string(key), change, result](sqlite::Connection& connection) -> sqlite::Result<> {
        // Begun before the read, so that reading, changing and storing form one step. An early
        // return by TRY skips the commit.
        auto transaction = TRY(sqlite::Transaction::begin(connection));
        auto row = TRY(connection.query("SELECT value FROM prefs WHERE key=?1", key));
        *result = TRY(row.step()) ? json::parse(row.text(0)).value_or(json::Value()) : json::Value();
        change(*result);
        TRY(store_pref(connection, key, *result));
        return transaction.commit();
      },
      [&](Cache& cache) { cache.prefs[std::string(key)] = *result; });
}

Outcome<> put_in_list(std::string_view key, std::string_view text, bool in) {
  return change_pref(key, [text = std::string(text), in](json::Value& value) {
    if (!value.array()) value = json::Array();
    // Taken out in both cases, so a text is never there twice, and putting it in again moves it to
    // the end: "a" put into ["a","b"] gives ["b","a"].
    std::erase_if(*value.array(),
                  [&](const json::Value& item) { return item.string() && *item.string() == text; });
    if (in) value.array()->push_back(text);
  });
}

std::vector<std::string> pref_list(std::string_view key) {
  std::vector<std::string> texts;
  const auto value = get_pref(key);
  if (!value || !value->array()) return texts;
  for (const json::Value& item : *value->array()) {
    // Items of other types are skipped, not converted.
    if (item.string()) texts.push_back(*item.string());
  }
  return texts;
}

Preferences& preferences() {
  static AppPreferences preferences;
  return preferences;
}

std::optional<std::string> get_draft(std::string_view folder) {
  return app_db().look([&](const Cache& cache) { return find(cache.drafts, folder); });
}

Outcome<> save_draft(std::string_view folder, std::string_view text) {
  // An unchanged text costs no write. A missing draft equals an empty one, so clearing what isn't
  // there does nothing either.
  if (get_draft(folder).value_or("") == text) return {};
  return app_db().write(
      [folder = std::string(folder), text = std::string(text),
       now = clock::nowMs()](sqlite::Connection& connection) {
        // No empty text is stored; the cache closure below erases its entry likewise.
        if (text.empty()) return connection.run("DELETE FROM drafts WHERE cwd=?1", folder);
        return connection.run(
            "INSERT INTO drafts(cwd, text, updated) VALUES(?1, ?2, ?3) "
            "ON CONFLICT(cwd) DO UPDATE SET text=excluded.text, updated=excluded.updated",
            folder, text, now);
      },
      [&](Cache& cache) {
        if (text.empty()) {
          cache.drafts.erase(std::string(folder));
        } else {
          cache.drafts[std::string(folder)] = text;
        }
      });
}

Project project_style(std::string_view path) {
  return app_db().look([&](const Cache& cache) { return find(cache.projects, path); }).value_or(Project());
}

Outcome<> set_project_style(std::string_view path, std::optional<std::string> icon,
                            std::optional<std::uint32_t> color) {
  // Begins with the cached look, so an argument without a value leaves that field as it is;
  // passing nullopt therefore can't remove an icon. On conflict only icon and colour are updated,
  // which keeps the row's pin and time of last use.
  Project project = project_style(path);
  if (icon) project.icon = std::move(icon);
  if (color) project.color = *color;
  return app_db().write(
      [path = std::string(path), project](sqlite::Connection& connection) {
        return connection.run(
            "INSERT INTO projects(path, icon, color, pinned, last_used) VALUES(?1, ?2, ?3, ?4, ?5) "
            "ON CONFLICT(path) DO UPDATE SET icon=excluded.icon, color=excluded.color",
            path, project.icon, std::int64_t{project.color}, std::int64_t{project.pinned}, project.last_used);
      },
      [&](Cache& cache) { cache.projects[std::string(path)] = project; });
}

Outcome<> set_project_pinned(std::string_view path, bool pinned) {
  // Touches only the pin: an existing row keeps its icon and colour, and in the cache an unknown
  // path begins as a default Project.
  return app_db().write(
      [path = std::string(path), pinned](sqlite::Connection& connection) {
        return connection.run(
            "INSERT INTO projects(path, pinned) VALUES(?1, ?2) ON CONFLICT(path) DO UPDATE SET "
            "pinned=excluded.pinned",
            path, std::int64_t{pinned});
      },
      [&](Cache& cache) { cache.projects[std::string(path)].pinned = pinned; });
}

// Ties in time are ordered by id, the same order that save_threads sorts into. When the query
// fails the list is empty.
std::vector<ThreadRow> threads() {
  std::vector<ThreadRow> list;
  (void)app_db().read([&](sqlite::Connection& connection) -> sqlite::Result<> {
    auto rows =
        TRY(connection.query("SELECT id, cwd, title, updated FROM threads ORDER BY updated DESC, id"));
    while (TRY(rows.step())) {
      list.push_back(
          {.id = rows.text(0), .cwd = rows.text(1), .title = rows.text(2), .updated = rows.integer(3)});
    }
    return {};
  });
  return list;
}

Outcome<> save_threads(std::vector<ThreadRow> list) {
  // Sorted as threads() returns them, so the comparison below doesn't depend on the caller's
  // order. Rows a at 1, c at 5 and b at 5 become b, c, a.
  std::ranges::sort(list, [](const ThreadRow& a, const ThreadRow& b) {
    return a.updated != b.updated ? a.updated > b.updated : a.id < b.id;
  });
  if (list == threads()) return {};
  return app_db().write([list = std::move(list)](sqlite::Connection& connection) -> sqlite::Result<> {
    // Deleting and inserting commit together, so a failure halfway doesn't leave a shortened list.
    auto transaction = TRY(sqlite::Transaction::begin(connection));
    TRY(connection.run("DELETE FROM threads"));
    for (const ThreadRow& row : list) {
      TRY(connection.run("INSERT OR REPLACE INTO threads(id, cwd, title, updated) VALUES(?1, ?2, ?3, ?4)",
                         row.id, row.cwd, row.title, row.updated));
    }
    return transaction.commit();
  });
}

Outcome<> forget_thread(std::string_view id) {
  // No cache closure, as task rows aren't cached. An unknown id deletes nothing and still
  // succeeds.
  return app_db().write([id = std::string(id)](sqlite::Connection& connection) {
    return connection.run("DELETE FROM threads WHERE id = ?1", id);
  });
}

}  // namespace tarv::db
