// What the desktop remembers: preferences, drafts, how projects look, the last task list. Reads of all but
// the task list come from memory; each change is in tarv.db when its function returns.
#pragma once

#include "src/store/app_db.h"
#include "src/ui/preferences.h"

namespace tarv::db {

std::optional<json::Value> get_pref(std::string_view key);
// From the file: for what belongs to a single task ("turns:..."), which isn't kept in memory.
std::optional<json::Value> read_pref(std::string_view key);
Outcome<> set_pref(std::string_view key, json::Value value);
// For lists and objects, which another window may have changed since this one started: `change` is given the
// value as it is in the file, null when there is none.
Outcome<> change_pref(std::string_view key, const std::function<void(json::Value&)>& change);
// The same for one text of a list, put at its end or taken out of it.
Outcome<> put_in_list(std::string_view key, std::string_view text, bool in);
// The texts of a preference that is a list.
std::vector<std::string> pref_list(std::string_view key);

// The preferences for the toolkit, and for whoever reads flags and texts.
Preferences& preferences();

// The unsent text of a folder's next task, or of a begun one by its id. An empty one is none.
std::optional<std::string> get_draft(std::string_view folder);
Outcome<> save_draft(std::string_view folder, std::string_view text);

// A project without a row has no icon, colour 0 and isn't pinned.
Project project_style(std::string_view path);
Outcome<> set_project_style(std::string_view path, std::optional<std::string> icon,
                            std::optional<std::uint32_t> color);
Outcome<> set_project_pinned(std::string_view path, bool pinned);

// The task list as it was when it was saved last, newest first: shown until the sessions are read. Both grow
// with the tasks: not for the main thread.
struct ThreadRow {
  std::string id;
  std::string cwd;
  std::string title;
  std::int64_t updated = 0;
  bool operator==(const ThreadRow&) const = default;
};
std::vector<ThreadRow> threads();
Outcome<> save_threads(std::vector<ThreadRow> list);
Outcome<> forget_thread(std::string_view id);

}  // namespace tarv::db
