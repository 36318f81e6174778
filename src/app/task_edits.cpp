// What the user does with whole tasks in the sidebar.
#include "engine/base/files/files.h"
#include "src/app/app.h"
#include "src/config/engine_command.h"
#include "src/project/folders.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

// The id in what `tarv session fork --json` prints.
std::string new_id(std::string_view output) {
  // Output that is not JSON gives an empty id, which fork_task then looks up like another.
  const auto answer = json::parse(output);
  return answer ? std::string(json::textMember(*answer, "fork_id")) : "";
}

// The worktree's branch, when this is the last task that works there.
std::optional<std::string> branch_left_behind(const WorkState& work, const ThreadEntry& task) {
  const worktrees::Registry registry = worktrees::Registry::load();
  const worktrees::Worktree* worktree = registry.lookup(task.workspace);
  // No branch is reported for a folder that is not a registered worktree, or for a worktree that
  // is marked removed or gone from disk.
  if (!worktree || worktree->removed) return {};
  const auto root = fs::statPath(fs::here, worktree->root);
  if (!root || !root->isFolder()) return {};
  // Both sides are normalized, so that two spellings of one folder count as the same.
  const std::string folder = project::normalize_path(task.workspace);
  const auto works_there = [&](const ThreadEntry& other) {
    return other.id != task.id && project::normalize_path(other.workspace) == folder;
  };
  // A task's children count too: one that works in the folder is enough to make it shared.
  const auto any_works_there = [&](const ThreadEntry& other) {
    return works_there(other) || std::ranges::any_of(other.children, works_there);
  };
  const bool is_shared = std::ranges::any_of(work.projects, [&](const ProjectGroup& project) {
    return std::ranges::any_of(project.threads, any_works_there);
  });
  return is_shared ? std::nullopt : std::optional(worktree->branch);
}

}  // namespace

// Refuses while the task is the last one in its worktree. Otherwise it clears the task out of
// everything held in memory first, and removes it from disk in the background.
void TarvApp::delete_task(const std::string& task_id, Cx& cx) {
  const std::string id = task_id;  // it may stand in a list that changes
  window.open_menu = std::nullopt;
  const ThreadEntry* entry = work.listed(id);
  // A task that is not in the list has no entry, so the worktree check is passed over and deletion
  // goes on.
  if (const auto branch = entry ? branch_left_behind(work, *entry) : std::nullopt) {
    open_thread(*entry, cx);
    return show_notice(i18n::tr_args("Remove this task's worktree first. It holds the branch {branch}.",
                                     {{"branch", *branch}}),
                       cx);
  }
  // Must come before work.forget: the task's state is still needed to withdraw its open
  // permissions and to cancel the session at its engine.
  if (TaskState* task = work.task(id)) {
    drop_permissions(*task, cx);
    task->engine->cancel_session(id);
    engines.sessions.erase(task->engine->id());
  }
  forget_checkpoints(id, cx);
  keep_draft(id, {}, cx);
  if (composer.owner == id) composer.owner.clear();
  work.forget(id);
  // Otherwise the back and forward buttons could lead to a task that is gone.
  const auto leads_there = [&](const Route& route) { return route.task == id; };
  std::erase_if(window.back, leads_there);
  std::erase_if(window.forward, leads_there);
  if (sidebar.hovered == id) sidebar.hovered = std::nullopt;
  if (work.archived.empty()) sidebar.show_archived = false;
  run_in_background(
      [id]() -> Outcome<> {
        // The first step that fails ends the job, so the session itself is deleted only after its
        // archived and pinned marks are cleared.
        TRY(threads::set_archived(id, false));
        if (const auto saved = db::put_in_list("pinned_threads", id, false); !saved) return saved;
        return threads::delete_session(id);
      },
      cx);
  // open_session is emptied before new_task, so that nothing there takes the deleted task for the
  // open one.
  if (work.open_session == id) {
    work.open_session = std::nullopt;
    new_task(cx);
  }
  cx.notify();
}

// Lets the engine's command line make the copy, reads the task index again and opens the copy from
// the new list.
void TarvApp::fork_task(const std::string& id, Cx& cx) {
  const ThreadEntry* entry = work.listed(id);
  // A task in a worktree runs the command in the folder that the registry names for it; an
  // unlisted task uses the active folder.
  const std::string folder =
      entry ? worktrees::Registry::load().folder_to_open(entry->workspace) : work.active_folder();
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), folder, id]() -> ui::Task<> {
    const auto fork = [folder, id] {
      return config::run_engine_command(folder, {"session", "fork", id, "--json"});
    };
    const Outcome<std::string> output = co_await ui::run_in_background(app, fork);
    // Read even when the fork failed. The copy can be looked up only after projects_read has taken
    // in the new list.
    std::vector<ProjectGroup> projects = co_await ui::run_in_background(app, threads::parse_index_records);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.projects_read(std::move(projects), cx);
      const ThreadEntry* copy = output ? self.work.listed(new_id(*output)) : nullptr;
      if (copy) return self.open_thread(*copy, cx);
      // The command's own error is shown if it has text. The general notice also covers a fork
      // that succeeded but whose printed id is not in the list.
      self.show_notice(
          !output && !output.error().empty() ? output.error() : i18n::tr("Could not fork this chat"), cx);
    });
  }).detach();
}

void TarvApp::toggle_archived(const std::string& id, Cx& cx) {
  window.open_menu = std::nullopt;
  // insert tells whether the id was new: if so, it is archived now; if it was there already, the
  // next line takes it out.
  const bool archive = work.archived.insert(id).second;
  if (!archive) work.archived.erase(id);
  run_in_background([id, archive] { return threads::set_archived(id, archive); }, cx);
  cx.notify();
}

void TarvApp::toggle_pinned(const std::string& id, Cx& cx) {
  window.open_menu = std::nullopt;
  // The same toggle as for archived tasks. The sidebar changes at once and the saving follows; if
  // that fails, a notice appears and the set in memory stays as it is.
  const bool pin = work.pinned.insert(id).second;
  if (!pin) work.pinned.erase(id);
  run_in_background([id, pin] { return db::put_in_list("pinned_threads", id, pin); }, cx);
  cx.notify();
}

// Runs a job that saves something, and shows a notice only if it fails. The job runs off the main
// thread, so it must hold copies and not touch the application's state.
void TarvApp::run_in_background(std::function<Outcome<>()> job, Cx& cx) {
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), job = std::move(job)]() -> ui::Task<> {
    const Outcome<> done = co_await ui::save_in_background(app, job);
    if (!done) weak.update(app, [&](TarvApp& self, Cx& cx) { self.show_notice(done.error(), cx); });
  }).detach();
}

}  // namespace tarv::app
