// Which tasks the sidebar lists.
#include "src/text/words.h"
#include "src/ui/unicode.h"
#include "src/views/sidebar/task_list.h"

namespace tarv::views {

using app::TarvApp;

namespace {

// Folded here once, to be compared with folded titles. A closed search gives an empty text
// whatever its input holds.
std::string search_text(const TarvApp& app) {
  return app.sidebar.search_open ? words::folded(app.sidebar.search.read().content()) : "";
}

std::vector<const ThreadEntry*> found_tasks(const TarvApp& app, const ProjectGroup& project,
                                            const std::string& text) {
  // What was said in tasks is searched beside this; its answer may still be one for another text.
  const bool has_hits = !app.sidebar.query.empty() && ui::trim_white_space(text) == app.sidebar.query;
  // The hits count only while they belong to the text typed now; until then titles alone decide.
  const auto matches = [&](const ThreadEntry& task) {
    return words::folded(task.title).contains(text) || (has_hits && app.sidebar.hits.contains(task.id));
  };
  const auto fork_matches = [&](const ThreadEntry& fork) {
    return matches(fork) || words::folded(fork.agent.value_or("")).contains(text);
  };
  std::vector<const ThreadEntry*> out;
  for (const ThreadEntry& task : project.threads) {
    // A fork that matches, by title, content or agent, lists its parent task. Archived tasks are
    // found as well, since nothing here leaves them out.
    if (matches(task) || std::ranges::any_of(task.children, fork_matches)) out.push_back(&task);
  }
  return out;
}

}  // namespace

bool is_searching(const TarvApp& app) {
  return !search_text(app).empty();
}

// The pointers lead into the project's own tasks, so they are good only until that list changes.
std::vector<const ThreadEntry*> listed_tasks(const TarvApp& app, const ProjectGroup& project) {
  if (const std::string text = search_text(app); !text.empty()) return found_tasks(app, project, text);
  std::vector<const ThreadEntry*> out;
  for (const ThreadEntry& task : project.threads) {
    // The two sides must agree: the normal view takes tasks that aren't archived, the archive only
    // those that are.
    if (app.work.archived.contains(task.id) == app.sidebar.show_archived) out.push_back(&task);
  }
  if (!app.sidebar.show_archived) {
    // Pinned tasks come first, and stability keeps the order within both parts: with c pinned, a b
    // c d becomes c a b d.
    std::ranges::stable_partition(
        out, [&](const ThreadEntry* task) { return app.work.pinned.contains(task->id); });
  }
  return out;
}

}  // namespace tarv::views
