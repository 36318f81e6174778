/*
 * Moves the window between tasks: it starts drafts, opens listed tasks, loads their sessions and
 * unloads idle ones. open_thread reuses a task that is in memory or hands over to load_session,
 * whose coroutine registers the task, asks an engine for the session and ends in session_loaded.
 * work.tasks holds the state by session id, engines.sessions leads from an engine's id to its
 * session, and work.open_session is empty while a draft is shown. The coroutine's steps look the
 * task up again by id, because it can be gone after a wait.
 */
#include "engine/base/system/clock.h"
#include "src/app/app.h"
#include "src/client/initialize.h"
#include "src/project/folders.h"
#include "src/tasks/session_log.h"
#include "src/tasks/titles.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

constexpr std::size_t kept_tasks = 4;  // besides the open one and those that work

// The saved conversation of a session that the engine can't load.
std::vector<ChatItem> items_of_log(const std::vector<threads::LoggedMessage>& messages) {
  std::vector<ChatItem> items;
  for (const auto& [from_user, text] : messages) {
    if (from_user) {
      items.emplace_back(UserMessage{text});
    } else {
      items.emplace_back(AgentMessage{text});
    }
  }
  return items;
}

}  // namespace

void TarvApp::new_task(Cx& cx) {
  record_history();
  window.close_pages();
  // A session that was made for this folder but never used is taken over, so going to a new task
  // repeatedly doesn't pile up empty ones.
  const auto unused = std::ranges::find_if(work.tasks, [&](const auto& entry) {
    const TaskState& task = entry.second;
    return task.is_unused() && task.folder == work.cwd;
  });
  work.open_session = std::nullopt;
  if (unused != work.tasks.end()) {
    work.open_session = unused->first;
  } else {
    refresh_project_context(cx);
  }
  window.greeting++;
  show_draft(work.cwd, cx);
  sync_project_state(cx);
  chat.show_end();
  window.refocus_composer = true;
  cx.notify();
}

void TarvApp::discard_empty_tasks(Cx& cx) {
  const TaskState* open = work.active_thread();
  // open points into work.tasks, so it is read before the erase below, and open_session is cleared
  // so that it doesn't name an erased task.
  if (open && open->is_unused()) work.open_session = std::nullopt;
  std::erase_if(work.tasks, [](const auto& entry) { return entry.second.is_unused(); });
  engines.preparing = nullptr;
  refresh_project_context(cx);
}

// Puts the task first in its project's group. It doesn't look for an entry with the same id, so a
// second call for one task would list it twice.
void TarvApp::insert_task_record(const std::string& id, const std::string& folder, const std::string& title) {
  const std::string root = worktrees::Registry::load().project_root_for(folder);
  project::remember_project(root);
  ThreadEntry entry{.id = id,
                    .title = threads::is_placeholder_title(title) ? i18n::tr("New task") : title,
                    .workspace = folder,
                    .updated = static_cast<std::uint64_t>(clock::nowMs())};
  // Both sides of the comparison are normalized, so that two spellings of one path find the same
  // group.
  const std::string key = project::normalize_path(root);
  auto project = std::ranges::find_if(
      work.projects, [&](const ProjectGroup& group) { return project::normalize_path(group.path) == key; });
  // insert returns the place of the new group, which keeps project valid for the line after it.
  if (project == work.projects.end())
    project = work.projects.insert(work.projects.begin(), {root, project::project_display_name(root), {}});
  project->threads.insert(project->threads.begin(), std::move(entry));
}

// Marks a task as the latest used and unloads idle ones beyond the limit. The list runs from
// oldest to newest: with a, b, c, d, e the last four stay and only a is looked at. A task that
// can't be unloaded yet stays in the list and is tested again at the next call, so more than four
// may be loaded.
void TarvApp::touch_recent_task(const std::string& id) {
  std::erase(work.recent, id);
  work.recent.push_back(id);
  if (work.recent.size() <= kept_tasks) return;
  // A copy, because the loop erases from work.recent.
  const std::vector<std::string> older(work.recent.begin(), work.recent.end() - kept_tasks);
  for (const std::string& each : older) {
    const TaskState* task = work.task(each);
    if (!task || work.open_session == each || task->running || task->fresh || !task->permissions.empty() ||
        task->leaves_running)
      continue;
    // The engine's id is read through task, so this has to come before the task is erased.
    engines.sessions.erase(task->engine->id());
    work.tasks.erase(each);
    chat.shown_turns.erase(each);
    std::erase(work.recent, each);
  }
}

void TarvApp::open_thread(const ThreadEntry& entry, Cx& cx) {
  const ThreadEntry thread = entry;  // it may stand in a list that changes
  record_history();
  work.unseen.erase(thread.id);
  show_draft(thread.id, cx);
  clear_input(composer.answer, cx);
  window.close_pages();
  work.cwd = worktrees::Registry::load().project_root_for(thread.workspace);
  work.open_session = thread.id;
  chat.scroll = {};
  chat.show_end();
  TaskState* task = work.task(thread.id);
  if (task && !task->running) {
    // A failed load leaves loaded false and an error as the last item. Opening such a task again
    // drops it and loads it anew, which is the retry that the error's text promises.
    const bool broken =
        !task->loaded && !task->items.empty() && std::holds_alternative<ErrorItem>(task->items.back());
    // A task whose engine is no longer registered is loaded again too. One that is running is left
    // alone by the condition above.
    if (!engines.sessions.contains(task->engine->id()) || broken) {
      engines.sessions.erase(task->engine->id());
      work.tasks.erase(thread.id);
      task = nullptr;
    }
  }
  if (task) {
    touch_recent_task(thread.id);
  } else {
    load_session(thread, cx);
  }
  sync_project_state(cx);
  window.refocus_composer = true;
  cx.notify();
}

void TarvApp::load_session(const ThreadEntry& thread, Cx& cx) {
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), start = outside_.start_engine, events = event_sink(),
       thread]() -> ui::Task<> {
        const std::string folder = worktrees::Registry::load().folder_to_open(thread.workspace);
        const Session<Engine> engine = co_await connect_engine(app, start, events, folder);
        // Stays false unless register_loading accepts the task, so nothing is asked of the engine
        // for a task that nobody waits for.
        bool wanted = false;
        weak.update(app, [&](TarvApp& self, Cx& cx) { wanted = self.register_loading(thread, engine, cx); });
        if (!wanted) co_return;
        json::Value params(json::Object{{"sessionId", thread.id},
                                        {"cwd", folder},
                                        {"mcpServers", json::Array()},
                                        {"_meta", session_meta()}});
        const EngineClient::Reply reply = co_await call(app, *engine, "session/load", std::move(params));
        // What the engine has not told of is still in the session's log.
        bool is_empty = false;
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          // Takes in what the engine sent before its reply; without this the task could look empty
          // and the log would be read needlessly.
          self.handle_waiting_messages(cx);
          const TaskState* task = self.work.task(thread.id);
          is_empty = task && task->items.empty();
        });
        const auto read_log = [id = thread.id] { return threads::load_transcript_tail(id); };
        std::vector<threads::LoggedMessage> log;
        if (is_empty) log = co_await ui::run_in_background(app, read_log);
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          TaskState* task = self.work.task(thread.id);
          // Tested again, since messages may have filled the task while the log was being read.
          if (task && task->items.empty()) task->items = items_of_log(log);
          self.session_loaded(thread.id, *engine, reply, cx);
        });
      })
      .detach();
}

// Returns false if the user has gone elsewhere, if the task is already there or if no engine came.
// The first two are silent. That check stands before the engine's error, so a failure is told only
// to a user who still waits for this task.
bool TarvApp::register_loading(const ThreadEntry& thread, const Session<Engine>& engine, Cx& cx) {
  if (work.open_session != thread.id || work.task(thread.id)) return false;
  if (!engine) {
    work.open_session = std::nullopt;
    show_draft(work.cwd, cx);
    show_notice(engine.error().text, cx);
    return false;
  }
  engines.sessions[(*engine)->id()] = thread.id;
  work.tasks[thread.id] = {.id = thread.id,
                           .folder = worktrees::Registry::load().folder_to_open(thread.workspace),
                           .title = thread.title,
                           .engine = *engine};
  touch_recent_task(thread.id);
  warm_checkpoints(work.tasks[thread.id].folder, cx);
  cx.notify();
  return true;
}

void TarvApp::session_loaded(const std::string& id, const Engine& engine, const EngineClient::Reply& reply,
                             Cx& cx) {
  TaskState* task = work.task(id);
  // The reply of an engine that the task no longer uses is dropped.
  if (!task || task->engine != engine) return;
  task->loaded = reply.has_value();
  task->close_thoughts(cx.app().now());
  read_earlier_prompts(*task, cx);
  load_checkpoints(id, cx);
  if (reply) {
    auto options = parse_config_options(reply->find("configOptions"));
    // An empty list leaves the options that the task already has.
    if (!options.empty()) task->options = std::move(options);
    task->turn_secs = threads::turn_seconds(id);
  } else {
    // This must be the last item, because open_thread looks there to tell a failed load.
    task->items.emplace_back(
        ErrorItem{reply.error().text + " · " + i18n::tr("Read only. Reopen the task to retry.")});
  }
  cx.notify();
}

}  // namespace tarv::app
