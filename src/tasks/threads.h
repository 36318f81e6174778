// The user's tasks by project, as the sidebar lists them.
#pragma once

#include "src/project/folders.h"
#include "src/text/outcome.h"

namespace tarv {

struct ThreadEntry {
  std::string id, title, workspace;
  std::vector<ThreadEntry> children;
  std::optional<std::string> parent, agent;
  std::uint64_t updated = 0;  // milliseconds since 1970
};

struct ProjectGroup {
  std::string path, name;
  std::vector<ThreadEntry> threads;  // the latest first
};

namespace threads {

// All sessions of the engine's store as it is now, those of the command line too. Reads files of every
// session: not for the main thread.
std::vector<ProjectGroup> parse_index_records();
// As they were when that was done last: quick, and enough until it is done again.
std::vector<ProjectGroup> read_cached_threads();
std::vector<ProjectGroup> build_project_groups(std::vector<ThreadEntry> entries);

// Gives a session a title in the store's index, where the engine has none.
Outcome<> write_index_entry(const std::string& id, const std::string& workspace, std::string_view title,
                            std::uint64_t time_ms, std::uint64_t turns);

// For good, with everything that was said in it.
Outcome<> delete_session(const std::string& id);

Outcome<> set_archived(std::string_view id, bool archived);
// How long a turn of a task took, by the turn's number.
void remember_turn_seconds(std::string_view id, std::uint64_t turn, std::uint64_t seconds);
std::map<std::size_t, std::uint64_t> turn_seconds(std::string_view id);

}  // namespace threads
}  // namespace tarv
