// What the user does with whole projects in the sidebar.
#include "native/folders.h"
#include "src/app/app.h"
#include "src/store/db.h"

namespace tarv::app {

namespace {

// The whole set is written each time. A failed save is ignored, and the folding in memory still
// stands.
void save_folded(const std::set<std::string>& folders) {
  json::Array list;
  for (const std::string& folder : folders) list.emplace_back(folder);
  (void)db::set_pref("collapsed_projects", std::move(list));
}

}  // namespace

void TarvApp::toggle_project_folded(const std::string& folder, Cx& cx) {
  // The normalized path is the key, so different spellings of one folder share a fold state.
  const std::string key = project::normalize_path(folder);
  // erase returns how many it removed; 0 means the project was not folded, so it is folded now.
  if (!sidebar.folded_projects.erase(key)) sidebar.folded_projects.insert(key);
  save_folded(sidebar.folded_projects);
  cx.notify();
}

std::vector<std::string> TarvApp::archivable_tasks(const ProjectGroup& project) const {
  std::vector<std::string> ids;
  for (const ThreadEntry& thread : project.threads) {
    const auto task = work.tasks.find(thread.id);
    const bool running = task != work.tasks.end() && task->second.running;
    if (!running && !work.archived.contains(thread.id)) ids.push_back(thread.id);
  }
  return ids;
}

void TarvApp::archive_project(const std::string& folder, Cx& cx) {
  const auto project = std::ranges::find(work.projects, folder, &ProjectGroup::path);
  if (project == work.projects.end()) return;
  const std::vector<std::string> ids = archivable_tasks(*project);
  // Marked in memory first, so the sidebar changes without waiting for the store. The background
  // job works on its own copy of the ids and stops at the first failure; the ids before it stay
  // archived in the store.
  work.archived.insert(ids.begin(), ids.end());
  run_in_background(
      [ids]() -> Outcome<> {
        for (const std::string& id : ids) TRY(threads::set_archived(id, true));
        return {};
      },
      cx);
  cx.notify();
}

void TarvApp::hide_project(const std::string& path, Cx& cx) {
  const std::string folder = path;  // it may stand in a list that changes
  const std::string key = project::normalize_path(folder);
  project::set_project_hidden(folder, true);
  // Noted before anything is erased. The project counts as open if it is the current folder or, as
  // found below, if one of its threads is the open session.
  bool was_open = project::normalize_path(work.cwd) == key;
  std::erase_if(work.projects, [&](const ProjectGroup& project) {
    if (project::normalize_path(project.path) != key) return false;
    for (const ThreadEntry& thread : project.threads) {
      // The threads leave the list with their project, so their unseen marks must go too.
      work.unseen.erase(thread.id);
      was_open |= work.open_session == thread.id;
    }
    return true;
  });
  sidebar.full_projects.erase(folder);
  if (sidebar.folded_projects.erase(key)) save_folded(sidebar.folded_projects);
  if (was_open) {
    // The folder is chosen after the erase, so projects[0] is one that remains; with none left it
    // is the home folder, or an empty path if that is unknown. Folder and session are set before
    // new_task, so it does not start from the hidden project.
    work.cwd = work.projects.empty() ? native::homeFolder().value_or("") : work.projects[0].path;
    work.open_session = std::nullopt;
    new_task(cx);
  }
  cx.notify();
}

}  // namespace tarv::app
