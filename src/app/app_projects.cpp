/*
 * Brings project folders and their threads into the window and prepares an engine session for the
 * folder in use. An opened folder joins the list, becomes the working folder and gets a new task,
 * while thread lists are read in the background and merged with the tasks in memory. A shared
 * token stands for the session being prepared: it keeps a second one from starting for the same
 * folder, and a session that returns with an older token is ignored.
 */
#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "native/folders.h"
#include "native/paths.h"
#include "src/app/app.h"
#include "src/store/db.h"
#include "src/tasks/titles.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::app {

void TarvApp::pick_folder(Cx& cx) {
  window.open_menu = std::nullopt;
  cx.app().platform().ask_paths({.folders = true, .prompt = i18n::tr("Open")},
                                [&app = cx.app(), weak = cx.weak()](const std::vector<std::string>& paths) {
                                  if (paths.empty()) return;
                                  weak.update(app,
                                              [&](TarvApp& self, Cx& cx) { self.open_folder(paths[0], cx); });
                                });
  cx.notify();
}

void TarvApp::new_project(Cx& cx) {
  window.open_menu = std::nullopt;
  const std::string desktop = paths::join({native::homeFolder().value_or(""), "Desktop"});
  const auto make = [&app = cx.app(), weak = cx.weak()](const std::optional<std::string>& path) {
    if (!path) return;
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      // The folder has to exist before it is opened, as its real path is looked up there. On
      // failure the project list stays as it was.
      const auto made = fs::makePathRecursive(*path);
      if (!made) return self.show_notice(fileErrorText(made.error()), cx);
      self.open_folder(*path, cx);
    });
  };
  cx.app().platform().ask_new_path(desktop, i18n::tr("New project"), make);
  cx.notify();
}

void TarvApp::open_folder(const std::string& picked, Cx& cx) {
  const std::string folder = fs::realPath(picked).value_or(picked);  // as the engine names it
  project::set_project_hidden(folder, false);
  // A folder already in the list keeps its place and its threads, and a new one goes to the top.
  if (std::ranges::find(work.projects, folder, &ProjectGroup::path) == work.projects.end())
    work.projects.insert(work.projects.begin(), {folder, project::project_display_name(folder), {}});
  project::remember_project(folder);
  work.cwd = folder;
  new_task(cx);
}

void TarvApp::rename_project(Cx& cx) {
  window.open_menu = std::nullopt;
  // Taking the folder out also ends the renaming, so a second call finds nothing and returns.
  const std::optional<std::string> folder = std::exchange(sidebar.renaming, std::nullopt);
  if (!folder) return;
  const std::string name(ui::trim_white_space(sidebar.rename_input.read().content()));
  const auto saved = db::change_pref("project_names", [&](json::Value& names) {
    if (!names.object()) names = json::Object();
    // Spellings of the same path count as one key, so all of them go before the new name is set.
    // With an empty name nothing is set, and the project returns to its default name.
    std::erase_if(*names.object(), [key = project::normalize_path(*folder)](const json::Member& member) {
      return project::normalize_path(member.key) == key;
    });
    if (!name.empty()) names.set(*folder, name);
  });
  if (!saved) window.notice = saved.error();
  const auto project = std::ranges::find(work.projects, *folder, &ProjectGroup::path);
  if (project != work.projects.end()) project->name = project::project_display_name(*folder);
  cx.notify();
}

void TarvApp::refresh_threads(Cx& cx) {
  // Whether the list is empty is noted at the call. Once there is one, the cached list is skipped,
  // as it could put older entries over newer ones.
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), first = work.projects.empty()]() -> ui::Task<> {
    // The list of last time is quick to read.
    if (first) {
      std::vector<ProjectGroup> known = co_await ui::run_in_background(app, threads::read_cached_threads);
      weak.update(app, [&](TarvApp& self, Cx& cx) { self.projects_read(std::move(known), cx); });
    }
    std::vector<ProjectGroup> projects = co_await ui::run_in_background(app, threads::parse_index_records);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.projects_read(std::move(projects), cx);
      // A working folder is chosen only when there is none, so a later refresh changes the lists
      // and leaves the user's place alone.
      if (!self.work.cwd.empty()) return;
      // A first start, or the last folder is gone.
      self.work.cwd =
          self.work.projects.empty() ? native::homeFolder().value_or("") : self.work.projects[0].path;
      self.show_draft(self.work.cwd, cx);
      self.refresh_project_context(cx);
      self.sync_project_state(cx);
    });
  }).detach();
}

void TarvApp::projects_read(std::vector<ProjectGroup> projects, Cx& cx) {
  // A read that found nothing keeps the list on show.
  if (projects.empty()) return;
  std::swap(work.projects, projects);
  const auto worktrees = worktrees::Registry::load();
  for (const auto& [id, task] : work.tasks) {
    // The engine has not written of this one yet, or the user took its project out of the list.
    const bool hidden = project::is_project_hidden(worktrees.project_root_for(task.folder));
    if (!task.fresh && !hidden && !work.listed(id))
      insert_task_record(id, task.folder, task.title.value_or(""));
    // Looked up anew, as the record may just have been added. A real title in memory wins over the
    // one that was read, but a placeholder doesn't.
    ThreadEntry* entry = work.listed(id);
    if (entry && task.title && !threads::is_placeholder_title(*task.title)) entry->title = *task.title;
  }
  cx.notify();
}

void TarvApp::refresh_project_context(Cx& cx) {
  const TaskState* task = work.active_thread();
  // The open thread is itself an unused session for this folder, so there is nothing to prepare.
  if (task && task->is_unused() && task->folder == work.cwd) return;
  if (engines.preparing && *engines.preparing == work.cwd) return;
  // Each request gets a pointer of its own, and pointers are compared, not paths. Going from
  // folder A to B and back to A therefore accepts only the last session.
  engines.preparing = std::make_shared<const std::string>(work.cwd);
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), start = outside_.start_engine, events = event_sink(),
       token = engines.preparing]() -> ui::Task<> {
        Session<NewSession> session = co_await open_session(app, start, events, *token);
        weak.update(app, [&](TarvApp& self, Cx& cx) { self.session_ready(std::move(session), token, cx); });
      })
      .detach();
}

void TarvApp::session_ready(Session<NewSession> session, const std::shared_ptr<const std::string>& token,
                            Cx& cx) {
  if (engines.preparing != token) return;
  // Cleared before the folder is compared, so that a session for a folder left meanwhile also ends
  // the wait.
  engines.preparing = nullptr;
  handle_waiting_messages(cx);
  if (work.cwd != *token) return;
  if (!session) {
    if (!work.open_session) {
      engines.provider_missing = session.error().needs_provider;
      // The text is remembered so that a later success can take away this notice and no other.
      window.notice = engines.told = session.error().text;
    }
    return cx.notify();
  }
  if (!session->options.empty() && !work.open_session) engines.options = session->options;
  // The unused sessions go before the new one is put in, since that one is still unused and would
  // be erased with them.
  std::erase_if(work.tasks, [](const auto& entry) { return entry.second.is_unused(); });
  // The id has to be read here, because the engine is moved into the task below.
  engines.sessions[session->engine->id()] = session->id;
  TaskState& task = work.tasks[session->id];
  task = {.id = session->id,
          .folder = *token,
          .engine = std::move(session->engine),
          .loaded = true,
          .fresh = true};
  // Events can arrive before there is a task to hear them, and wait under their engine's id. This
  // engine's are played now, and the rest are dropped with the map.
  auto early = std::exchange(engines.early, {});
  for (json::Value& params : early[task.engine->id()]) hear(task, std::move(params), cx);
  task.options = std::move(session->options);  // newer than what was said of them
  warm_checkpoints(task.folder, cx);
  if (!work.open_session) work.open_session = task.id;
  if (work.open_session == task.id) {
    engines.provider_missing = false;
    if (window.notice == engines.told) window.notice = std::nullopt;
    // These choices were made while no session could take them. The open session is set by now, so
    // each finds its task, and the exchange empties the store so they are sent once.
    for (const auto& [id, value] : std::exchange(engines.chosen, {})) set_config_option(id, value, cx);
  }
  cx.notify();
}

}  // namespace tarv::app
