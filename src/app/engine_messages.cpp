/*
 * Takes in what the agent engines send and carries it into the tasks they serve. Exits,
 * notifications and requests part ways in one entry point, which finds the task by the session a
 * message names or by the engine it came from, and passes over tasks that have since moved to
 * another engine. Updates that come before their session is known, or before a fresh task's first
 * prompt, wait in engines.early. Permission requests wait in the task with a callback that sends
 * the choice back under the request's id. When an engine exits, its task loses those requests, and
 * a running turn fails.
 */
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/state/updates.h"
#include "src/tasks/greet.h"
#include "src/tasks/titles.h"
#include "src/text/i18n.h"

namespace tarv::app {

void TarvApp::handle_engine_message(EngineEvent event, Cx& cx) {
  cx.notify();
  if (event.kind == EngineEvent::Kind::exited) return engine_exited(event, cx);
  const auto served = engines.sessions.find(event.engine);
  // Points into event.params, so it may be used only until the params or the event are moved on.
  const std::string* named = json::stringMember(event.params, "sessionId");
  if (event.kind == EngineEvent::Kind::notification) {
    if (event.method == "$/cancel_request") {
      TaskState* asking = served == engines.sessions.end() ? nullptr : work.task(served->second);
      const json::Value* request = event.params.find("requestId");
      if (asking && request) withdraw_permission(*asking, *request, cx);
      return;
    }
    if (event.method != "session/update") return;
    TaskState* task = named                              ? work.task(*named)
                      : served != engines.sessions.end() ? work.task(served->second)
                                                         : nullptr;
    // An engine that a task has left can still send updates; they must not end up in the
    // conversation that its successor continues.
    if (task && task->engine->id() == event.engine) {
      hear(*task, std::move(event.params), cx);
    } else if (!task && served == engines.sessions.end()) {
      engines.early[event.engine].push_back(std::move(event.params));  // its session is being made
    }
    return;
  }
  TaskState* task = served == engines.sessions.end() ? nullptr : work.task(served->second);
  if (!task || task->engine->id() != event.engine) return;
  // A request that names another session falls through to the refusal below, so the engine gets a
  // reply instead of waiting.
  if (event.method == "session/request_permission" && (!named || *named == task->id)) {
    ask_permission(*task, std::move(event), cx);
  } else if (event.method == "libtarv/tool_call" && (!named || *named == task->id)) {
    call_tool(*task, event, cx);
  } else {
    task->engine->respond_method_not_found(event.id);
  }
}

// What a new task's engine has to say waits for the first prompt; until then the task counts as unused.
void TarvApp::hear(TaskState& task, json::Value params, Cx& cx) {
  const json::Value* update = params.find("update");
  const std::string_view kind = update ? json::textMember(*update, "sessionUpdate") : "";
  // Just these two kinds wait. A title, for example, is applied to a fresh task at once.
  if (task.fresh && text::isOneOf(kind, {"notice", "agent_message_chunk"})) {
    engines.early[task.engine->id()].push_back(std::move(params));
  } else {
    update_session(task, params, cx);
  }
}

void TarvApp::update_session(TaskState& task, const json::Value& params, Cx& cx) {
  const json::Value* update = params.find("update");
  if (!update) return;
  apply_session_update(task, *update, cx.app().now());
  const std::string_view kind = json::textMember(*update, "sessionUpdate");
  if (kind == "session_info_update") {
    const std::string_view title = threads::strip_injected_blocks(json::textMember(*update, "title"));
    // A generic title doesn't replace a telling one, but it is taken while the task has no title
    // or another generic one.
    const bool says_less =
        greet::is_generic_title(title) && task.title && !greet::is_generic_title(*task.title);
    if (!says_less) set_title(task, std::string(title), cx);
  }
  // What follows concerns the conversation on screen; for other tasks the update is complete here.
  if (work.open_session != task.id) return;
  if (task.running) follow_chat();
  const std::string_view status = json::textMember(*update, "status");
  // Looks at calls that have ended, failed ones too, since they may have written something first.
  // The kinds that just read are ruled out, so an unfamiliar one still brings a refresh.
  const bool changed_files =
      kind == "tool_call_update" && text::isOneOf(status, {"failed", "completed"}) &&
      !text::isOneOf(json::textMember(*update, "kind"), {"search", "think", "fetch", "read", "list"});
  if (changed_files && panel.open) sync_project_state(cx);
}

void TarvApp::set_title(TaskState& task, std::string title, Cx& cx) {
  // Engines may repeat a title with many updates; an equal one ends here and causes no write.
  if (threads::is_placeholder_title(title) || task.title == title) return;
  task.title = title;
  if (ThreadEntry* entry = work.listed(task.id)) entry->title = title;
  cx.app().executor().save([id = task.id, folder = task.folder, title = std::move(title),
                            turns = std::max<std::size_t>(1, task.user_messages())] {
    (void)threads::write_index_entry(id, folder, title, static_cast<std::uint64_t>(clock::nowMs()), turns);
  });
}

// Streamed text stays in sight for whoever reads the end.
void TarvApp::follow_chat() {
  constexpr float near = 4;
  // The offset goes from 0 at the top to minus the maximum at the end: with 500 to scroll, -497
  // leaves 3 and the view follows, while -400 leaves 100 and it stays put.
  const float left = chat.scroll.max_offset().height + chat.scroll.offset().y;
  if (left <= near) chat.scroll.scroll_to_end();
}

void TarvApp::ask_permission(TaskState& task, EngineEvent event, Cx& cx) {
  const json::Value* call = event.params.find("toolCall");
  const ToolCallEntry tool = read_tool_call(call ? *call : json::Value());
  const json::Value* meta = call ? call->find("_meta") : nullptr;
  const json::Value* ours = meta ? meta->find("tarv") : nullptr;
  const json::Value* question = ours ? ours->find("question") : nullptr;
  // Holds its own copies of the engine handle and the request id, because event.id is moved into
  // the request below and the answer may come much later.
  const auto answer = [client = task.engine, id = event.id](const std::optional<std::string>& option) {
    // No option means that the request was withdrawn or dismissed: the engine is told "cancelled"
    // and gets no optionId.
    json::Value outcome(json::Object{{"outcome", option ? "selected" : "cancelled"}});
    if (option) outcome.set("optionId", *option);
    client->respond(id, json::Object{{"outcome", std::move(outcome)}});
  };
  add_permission(task,
                 {.title = tool.title,
                  .kind = tool.kind,
                  .subject = tool_call_subject(tool),
                  .text = tool.text,
                  .options = read_permission_options(event.params.find("options")),
                  .id = std::move(event.id),
                  .answer = answer,
                  .is_question = question && question->boolean().value_or(false)},
                 cx);
}

void TarvApp::add_permission(TaskState& task, PermissionRequest request, Cx& cx) {
  task.permissions.push_back(std::move(request));
  const bool is_open = work.open_session == task.id;
  if (!is_open) work.unseen.insert(task.id);
  if (!is_open || !window_is_active(cx)) {
    // Reads the request back from the list, since the parameter has been moved from.
    tell_outside(i18n::tr(task.permissions.back().is_question ? "Tarv has a question" : "Tarv needs your OK"),
                 task.title.value_or(i18n::tr("Task")), cx);
  }
  if (is_open) follow_chat();
}

void TarvApp::engine_exited(const EngineEvent& event, Cx& cx) {
  // The session goes in any case, even if its task has another engine by now.
  const auto served = engines.sessions.extract(event.engine);
  TaskState* task = served ? work.task(served.mapped()) : nullptr;
  if (!task || task->engine->id() != event.engine) return;
  drop_permissions(*task, cx);
  // An engine that exits between turns leaves no error in the conversation; its open requests are
  // gone by then.
  if (!task->running) return;
  fail_turn(*task,
            event.text.empty() ? i18n::tr("Session disconnected. Send again to reconnect.") : event.text, cx);
}

}  // namespace tarv::app
