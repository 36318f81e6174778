/*
 * Runs a task's turns from the prompt to the reply. begin_turn shows the message, run_prompt
 * readies the engine and captures the files, dispatch_prompt decides at the last moment whether
 * the prompt goes out, and finish_turn closes the turn and begins the next queued one. Stops,
 * failures and permission requests meet in end_turn, so a turn that is over leaves no open
 * question. After a wait the task is found again by id and its engine compared, so the reply of an
 * engine that was let go changes nothing. turns.stopped marks tasks stopped before their prompt
 * went out.
 */
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/app/prompt.h"
#include "src/app/turn_end.h"
#include "src/tasks/greet.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"

namespace tarv::app {

namespace {
constexpr double stop_ms = 10000;  // for an engine to end a stopped turn
}

// Doesn't check for a turn that is already running; finish_turn calls it only after the old turn
// has ended.
void TarvApp::begin_turn(TaskState& task, QueuedPrompt prompt, Cx& cx) {
  if (!task.title || greet::is_generic_title(*task.title)) {
    const std::string& text = prompt.message.text;
    // The title is stored and sent to the engine, so a message that looks like a secret must not
    // become one.
    const bool secret = words::looks_like_secret(text);
    set_title(task, secret ? i18n::tr("Private task") : greet::title_from_message(text), cx);
  }
  task.push_user_message(std::move(prompt.text), std::move(prompt.message), cx.app().now());
  task.running = true;
  task.turn_started = cx.app().now();
  // The place of the user message just added. end_turn counts the turns from it.
  task.turn_start = task.items.size() - 1;
  task.tried_models.clear();
  update_keep_awake(cx);
  touch_recent_task(task.id);
  run_prompt(task.id, std::move(prompt.blocks), cx);
}

void TarvApp::run_prompt(const std::string& id, json::Array blocks, Cx& cx) {
  const TaskState* task = work.task(id);
  if (!task) return;
  // A mark left by an earlier turn would otherwise hold this prompt back.
  turns.stopped.erase(id);
  engines.prompts_sent++;
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), engine = task->engine, id, title = task->title.value_or(""),
       blocks = std::move(blocks), captured = capture_files(*task, cx)]() mutable -> ui::Task<> {
        const Session<Engine> current = co_await current_engine(app, weak, engine, id);
        if (current) engine = *current;
        // The agent may change files as soon as it has the prompt, so their earlier state must be
        // captured by now.
        co_await captured.receive();
        std::optional<json::Array> prompt;
        weak.update(app, [&](TarvApp& self, Cx&) {
          // blocks is kept whole, because finish_turn needs it to try the prompt on another route.
          if (current) prompt = self.dispatch_prompt(id, engine, blocks);
        });
        // This reply stands for a prompt that was never sent, so that finish_turn ends the turn in
        // that case too.
        EngineClient::Reply reply = json::Value(json::Object{{"stopReason", "cancelled"}});
        if (!current) reply = std::unexpected(EngineError{current.error().text});
        if (prompt) {
          json::Value params(json::Object{{"sessionId", id}, {"prompt", std::move(*prompt)}});
          // The engine would name the session after the first words, which may be a tag's.
          if (!greet::is_generic_title(title))
            params.set("_meta", json::Object{{"tarv", json::Object{{"title", title}}}});
          reply = co_await call(app, engine, "session/prompt", std::move(params));
        }
        weak.update(app, [&](TarvApp& self, Cx& cx) { self.finish_turn(id, engine, blocks, reply, cx); });
      })
      .detach();
}

// Gives the engine for the next prompt: the same one, unless settings have changed and the task
// has left nothing running. Then the session is moved to a new engine first.
ui::Task<Session<Engine>> TarvApp::current_engine(ui::App& app, ui::WeakEntity<TarvApp> weak, Engine engine,
                                                  std::string id) {
  std::function<ui::Task<Session<NewSession>>()> move;
  weak.update(app, [&](TarvApp& self, Cx&) {
    TaskState* task = self.work.task(id);
    if (!task || !task->outdated || task->leaves_running) return;
    // Cleared before the wait, so that a change of settings during the move sets it again. A
    // failed move sets it below, and the next prompt tries once more.
    task->outdated = false;
    move = [&app, start = self.outside_.start_engine, events = self.event_sink(), engine, id,
            folder = task->folder] { return move_session(app, start, events, engine, id, folder); };
  });
  if (!move) co_return engine;
  const Session<NewSession> moved = co_await move();
  weak.update(app, [&](TarvApp& self, Cx&) {
    TaskState* task = self.work.task(id);
    if (!task || task->engine != engine) return;  // it was let go of meanwhile
    task->outdated |= !moved;
    if (!moved) return;
    self.engines.sessions.erase(engine->id());
    self.engines.sessions[moved->engine->id()] = id;
    task->engine = moved->engine;
    if (!moved->options.empty()) task->options = moved->options;
  });
  if (!moved) co_return std::unexpected(moved.error());
  co_return moved->engine;
}

// Returns the blocks to send, or nothing if the turn was stopped or the task has let go of this
// engine.
std::optional<json::Array> TarvApp::dispatch_prompt(const std::string& id, const Engine& engine,
                                                    const json::Array& blocks) {
  turns.told.erase(id);
  const TaskState* task = work.task(id);
  // The erase stands first so that the mark is used up whatever the other tests say.
  if (turns.stopped.erase(id) > 0 || !task || task->engine != engine) return std::nullopt;
  // From here on a stop is the engine's to carry out, and stop_task no longer leaves a mark.
  if (const auto start = turns.starts.find(id); start != turns.starts.end()) start->second.dispatched = true;
  const auto checkpoints = turns.checkpoints.find(id);
  // A command goes out as it is, without a reminder in front of it.
  if (checkpoints == turns.checkpoints.end() || is_command(blocks)) return blocks;
  auto [reminder, told] = checkpoints::undo_reminder(checkpoints->second, task->folder);
  if (reminder.empty()) return blocks;
  // Kept aside until finish_turn knows that the agent has received the reminder.
  turns.told[id] = std::move(told);
  json::Array out{json::Object{{"type", "text"}, {"text", std::move(reminder)}}};
  out.insert(out.end(), blocks.begin(), blocks.end());
  return out;
}

void TarvApp::stop_task(Cx& cx) {
  TaskState* task = work.active_thread();
  if (!task) return cx.notify();
  // What the user wrote meanwhile was for the turn that now ends.
  give_back_queue(*task, cx);
  // A prompt still being prepared is unknown to the engine, so cancelling there can't hold it
  // back; the mark makes dispatch_prompt do so.
  if (const auto start = turns.starts.find(task->id);
      start != turns.starts.end() && !start->second.dispatched)
    turns.stopped.insert(task->id);
  task->engine->cancel_session(task->id);
  drop_permissions(*task, cx);
  cx.notify();
  if (!task->running) return;
  ui::start_task(
      cx,
      [&app = cx.app(), weak = cx.weak(), id = task->id, turn = task->turn_started]() -> ui::Task<> {
        co_await ui::wait_ms(app, stop_ms);
        // The start time tells the turns apart, so a turn begun after the stop isn't ended by this
        // timer.
        weak.update(app, [&](TarvApp& self, Cx& cx) { self.let_go_if_hung(id, turn, cx); });
      })
      .detach();
}

// The process ends with the last owner of its engine; the next prompt gets another one.
void TarvApp::let_go_if_hung(const std::string& id, const std::optional<double>& turn, Cx& cx) {
  TaskState* task = work.task(id);
  if (!task || !task->running || task->turn_started != turn) return;
  // The replacement sends nothing, but it keeps task->engine from being null. It is put in before
  // the old engine ends, so a late reply no longer matches the task.
  const Engine hung = std::exchange(
      task->engine, std::make_shared<EngineClient>([](const std::string&) { return false; }, event_sink()));
  engines.sessions.erase(hung->id());
  hung->ended("");  // nobody waits for its reply any more
  fail_turn(*task, i18n::tr("Tarv didn't stop in time and was ended. Send again to reconnect."), cx);
  cx.notify();
}

void TarvApp::answer_permission(const json::Value& request, const std::optional<std::string>& option,
                                Cx& cx) {
  constexpr double pause_ms = 500;  // the second click of a double click means no other request
  TaskState* task = work.active_thread();
  // After an answer at 10000 ms, a click at 10300 is ignored and one at 10500 counts.
  if (!task || cx.app().now() - chat.answered < pause_ms) return;
  chat.answered = cx.app().now();
  window.refocus_composer = true;
  cx.notify();
  const auto found = std::ranges::find_if(
      task->permissions, [&](const PermissionRequest& each) { return json::valuesEqual(each.id, request); });
  if (found == task->permissions.end()) return;
  found->answer(option);
  task->permissions.erase(found);
  clear_input(composer.answer, cx);  // the next question is another one
}

void TarvApp::drop_permissions(TaskState& task, Cx& cx) {
  // The list is emptied before the answers go out, so the loop runs over its own copy.
  for (const PermissionRequest& request : std::exchange(task.permissions, {})) request.answer(std::nullopt);
  if (work.open_session == task.id) clear_input(composer.answer, cx);
}

// The engine no longer waits for the answer.
void TarvApp::withdraw_permission(TaskState& task, const json::Value& request, Cx& cx) {
  const auto gone = std::ranges::find_if(
      task.permissions, [&](const PermissionRequest& each) { return json::valuesEqual(each.id, request); });
  if (gone == task.permissions.end()) return;
  // The typed text belongs to the first request, so it stays if a later one is withdrawn. This
  // must be tested before the erase.
  if (gone == task.permissions.begin() && work.open_session == task.id) clear_input(composer.answer, cx);
  task.permissions.erase(gone);
}

void TarvApp::end_turn(TaskState& task, Cx& cx) {
  task.running = false;
  drop_permissions(task, cx);
  task.recovery = std::nullopt;
  task.close_thoughts(cx.app().now());
  record_turn(task, cx);
  update_keep_awake(cx);
  if (!task.turn_started) return;
  const double seconds = (cx.app().now() - *task.turn_started) / 1000;
  const std::size_t number = task.user_messages(task.turn_start);
  // Whole seconds, rounded down but at least one: 5.9 becomes 5 and 0.4 becomes 1.
  task.turn_secs[number] = std::max<std::uint64_t>(1, static_cast<std::uint64_t>(seconds));
  // Takes copies, as the task may be unloaded before the save runs.
  cx.app().executor().save([id = task.id, number, took = task.turn_secs[number]] {
    threads::remember_turn_seconds(id, number, took);
  });
}

// The user decides whether what waits should still go out.
void TarvApp::fail_turn(TaskState& task, std::string error, Cx& cx) {
  end_turn(task, cx);
  task.items.emplace_back(ErrorItem{std::move(error)});
  give_back_queue(task, cx);
}

void TarvApp::finish_turn(const std::string& id, const Engine& engine, const json::Array& blocks,
                          const EngineClient::Reply& reply, Cx& cx) {
  // Messages that came before the reply are still part of this turn. This stands before the lookup
  // of the task, since handling them may change it.
  handle_waiting_messages(cx);
  TaskState* task = work.task(id);
  if (!task || task->engine != engine || !task->running) return;
  const TurnEnd end = turn_end_of(reply);
  // A prompt that was stopped before it went out says nothing of what runs.
  const bool still = end == TurnEnd::cancelled && task->leaves_running;
  if (reply) task->leaves_running = still || leaves_running(*reply);
  const bool was_stopped = turns.stopped.erase(id) > 0;
  // If another route takes over, the same turn goes on and nothing below may end it. A turn that
  // the user stopped isn't tried again.
  if (!reply && !was_stopped && switch_route(*task, reply.error().text, blocks, cx)) return;

  // Even a failed turn has reached the agent if there is an answer.
  if (reply || task->has_answer()) agent_was_told(*task, cx);
  const std::optional<double> started = task->turn_started;
  reply ? end_turn(*task, cx) : fail_turn(*task, reply.error().text, cx);
  if (!task->title || greet::is_generic_title(*task->title)) {
    const std::string title = title_from_conversation(*task);
    set_title(*task, title, cx);
    if (!greet::is_generic_title(title)) {
      json::Value params = json::Object{{"sessionId", id}, {"title", title}};
      ui::start_task(cx, [&app = cx.app(), engine, params = std::move(params)]() -> ui::Task<> {
        (void)co_await call(app, engine, "_tarv/session/rename", params);
      }).detach();
    }
  }
  const bool in_front = window_is_active(cx);
  const bool is_open = work.open_session == id;
  if (!in_front || !is_open) work.unseen.insert(id);
  const double seconds = started ? (cx.app().now() - *started) / 1000 : 0;
  // With the window in front, a turn of 119 seconds ends quietly and one of 120 is told. In the
  // background any turn is told unless it was cancelled.
  if (end != TurnEnd::cancelled && (!in_front || seconds >= 120)) tell_turn_end(*task, end, cx);

  // After a failure the queue has been given back to the user, so nothing goes out here.
  if (!task->queued.empty()) {
    QueuedPrompt next = std::move(task->queued.front());
    task->queued.pop_front();
    begin_turn(*task, std::move(next), cx);
  }
  sync_project_state(cx);
  cx.notify();
}

}  // namespace tarv::app
