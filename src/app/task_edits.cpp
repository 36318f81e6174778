// What the user does with whole tasks in the sidebar.
#include "src/app/app.h"
#include "src/config/engine_command.h"
#include "src/project/folders.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

// The id in what `tarv session fork --json` prints.
std::string new_id(std::string_view output) {
  const auto answer = json::parse(output);
  return answer ? std::string(json::textMember(*answer, "fork_id")) : "";
}

}  // namespace

void TarvApp::delete_task(const std::string& task_id, Cx& cx) {
  const std::string id = task_id;  // it may stand in a list that changes
  window.open_menu = std::nullopt;
  if (TaskState* task = work.task(id)) {
    drop_permissions(*task, cx);
    task->engine->cancel_session(id);
    engines.sessions.erase(task->engine->id());
  }
  turns.starts.erase(id);
  keep_draft(id, {}, cx);
  if (composer.owner == id) composer.owner.clear();
  work.forget(id);
  const auto leads_there = [&](const Route& route) { return route.task == id; };
  std::erase_if(window.back, leads_there);
  std::erase_if(window.forward, leads_there);
  if (sidebar.hovered == id) sidebar.hovered = std::nullopt;
  if (work.archived.empty()) sidebar.show_archived = false;
  run_in_background(
      [id]() -> Outcome<> {
        threads::set_archived(id, false);
        if (const auto saved = db::put_in_list("pinned_threads", id, false); !saved) return saved;
        return threads::delete_session(id);
      },
      cx);
  if (work.open_session == id) {
    work.open_session = std::nullopt;
    new_task(cx);
  }
  cx.notify();
}

void TarvApp::fork_task(const std::string& id, Cx& cx) {
  const ThreadEntry* entry = work.listed(id);
  const std::string folder =
      entry ? worktrees::Registry::load().folder_to_open(entry->workspace) : work.active_folder();
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), folder, id]() -> ui::Task<> {
    const auto fork = [folder, id] {
      return config::run_engine_command(folder, {"session", "fork", id, "--json"});
    };
    const Outcome<std::string> output = co_await ui::run_in_background(app, fork);
    std::vector<ProjectGroup> projects = co_await ui::run_in_background(app, threads::parse_index_records);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.projects_read(std::move(projects), cx);
      const ThreadEntry* copy = output ? self.work.listed(new_id(*output)) : nullptr;
      if (copy) return self.open_thread(*copy, cx);
      self.show_notice(
          !output && !output.error().empty() ? output.error() : i18n::tr("Could not fork this chat"), cx);
    });
  }).detach();
}

void TarvApp::toggle_archived(const std::string& id, Cx& cx) {
  window.open_menu = std::nullopt;
  const bool archive = work.archived.insert(id).second;
  if (!archive) work.archived.erase(id);
  cx.app().executor().in_background([id, archive] { threads::set_archived(id, archive); });
  cx.notify();
}

void TarvApp::toggle_pinned(const std::string& id, Cx& cx) {
  window.open_menu = std::nullopt;
  const bool pin = work.pinned.insert(id).second;
  if (!pin) work.pinned.erase(id);
  run_in_background([id, pin] { return db::put_in_list("pinned_threads", id, pin); }, cx);
  cx.notify();
}

void TarvApp::run_in_background(std::function<Outcome<>()> job, Cx& cx) {
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), job = std::move(job)]() -> ui::Task<> {
    const Outcome<> done = co_await ui::run_in_background(app, job);
    if (!done) weak.update(app, [&](TarvApp& self, Cx& cx) { self.show_notice(done.error(), cx); });
  }).detach();
}

}  // namespace tarv::app
