/*
 * Takes a message from the composer into a turn of the open task. It first checks that the task
 * can take prompts, then empties the composer, composes the prompt, in the background if there are
 * attachments, and finally starts a turn or queues behind the running one. Prompts keep the order
 * in which they were sent, even if a later one is composed sooner. If composing fails or the task
 * has gone, a message with attachments returns to a draft.
 */
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/app/prompt.h"
#include "src/config/providers.h"
#include "src/store/folios.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::app {

void TarvApp::send_message(std::string_view text, Cx& cx) {
  // A copy, because take_message empties the composer before the message is sent. If one of the
  // checks below returns, the composer has not been cleared here.
  Message message{std::string(ui::trim_white_space(text)), composer.tags, composer.attachments};
  if (message.is_empty() || !can_send(cx)) return;
  if (run_settings_command(message.text, cx)) return;
  take_message(cx);
  send(std::move(message), cx);
}

// For a message that does not come from the composer, whose own draft stays as it is.
void TarvApp::send_apart(Message message, Cx& cx) {
  if (!message.is_empty() && can_send(cx)) send(std::move(message), cx);
}

void TarvApp::edit_again(const Message& message, Cx& cx) {
  give_back(composer.owner, message, cx);
  window.refocus_composer = true;
}

// Whether the open task takes prompts; if not, the user is told why.
bool TarvApp::can_send(Cx& cx) {
  const auto refuse = [&](std::string reason) {
    show_notice(std::move(reason), cx);
    return false;
  };
  const TaskState* task = work.active_thread();
  // With no session open and no provider, waiting would not help, so the settings open instead of
  // a plain notice.
  if (!work.open_session && engines.provider_missing) {
    open_settings(SettingsPage::providers, cx);
    window.notice = engines.told;
    engines.preparing = nullptr;
    refresh_project_context(cx);  // the user may have set one up meanwhile
    return false;
  }
  if (!task) {
    if (!work.open_session) refresh_project_context(cx);
    engines.told = i18n::tr("Getting your workspace ready. Send again in a moment.");
    return refuse(*engines.told);
  }
  // Comes before the session checks: a running task takes the message at once, and prompt_composed
  // queues it.
  if (task->running) return true;
  // The engine no longer has a session for this task. An unused task is discarded, a listed one is
  // opened again; either way this message is refused and the user sends it again.
  if (!engines.sessions.contains(task->engine->id())) {
    if (task->is_unused()) {
      discard_empty_tasks(cx);
    } else if (const ThreadEntry* entry = work.listed(task->id)) {
      open_thread(*entry, cx);
    }
    engines.told = i18n::tr("Reconnecting. Send again in a moment.");
    return refuse(*engines.told);
  }
  if (!task->loaded && !task->fresh)
    return refuse(i18n::tr("Reopen this task to retry loading before sending."));
  return true;
}

// The composer is empty again.
void TarvApp::take_message(Cx& cx) {
  keep_draft(composer.owner, {}, cx);
  fill_composer(cx);
}

void TarvApp::send(Message message, Cx& cx) {
  // Needs an open session, so can_send must have passed just before.
  const std::string id = *work.open_session;
  ui::ImageReader& images = cx.app().platform().images();
  // The short way on this thread is open only when no earlier message is still being composed;
  // otherwise a quick text would overtake one with pictures. Without attachments compose_prompt
  // has no step that fails, so an empty message is passed as the one to give back.
  if (message.attachments.empty() && composing_.is_done())
    return prompt_composed(id, composer.owner, {}, compose_prompt(std::move(message), images), cx);
  // Each task holds the one before it, forming a chain. Composing starts right away and only the
  // handing over waits: if B is ready before A, B still goes out second.
  composing_ =
      ui::start_task(cx,
                     [&app = cx.app(), weak = cx.weak(), &images, id, owner = composer.owner, message,
                      before = std::move(composing_)]() mutable -> ui::Task<> {
                       const auto compose = [&images, message] { return compose_prompt(message, images); };
                       Outcome<QueuedPrompt> prompt = co_await ui::run_in_background(app, compose);
                       co_await before;  // prompts go out as they were sent
                       weak.update(app, [&](TarvApp& self, Cx& cx) {
                         self.prompt_composed(id, owner, message, std::move(prompt), cx);
                       });
                     });
}

void TarvApp::prompt_composed(const std::string& id, const std::string& owner, const Message& message,
                              Outcome<QueuedPrompt> prompt, Cx& cx) {
  TaskState* task = work.task(id);
  if (!prompt || !task) {
    // A task already in use gets the message back in its own draft. For a fresh or vanished one it
    // goes to the owner noted at sending.
    give_back(task && !task->fresh ? id : owner, message, cx);
    return show_notice(prompt ? i18n::tr("The task is gone.") : prompt.error(), cx);
  }
  window.refocus_composer = true;
  cx.notify();
  if (task->running) {
    task->queued.push_back(std::move(*prompt));
    return;
  }
  const std::string folios = folio_set();
  // Read and cleared in one step, so the first-prompt work below happens once per task.
  const bool was_fresh = std::exchange(task->fresh, false);
  // Folios gathered before the first prompt move to the task's own id, and an open editor follows
  // them. This is skipped if the user has gone to another task meanwhile.
  if (was_fresh && work.open_session == id && folios != id) {
    folios::move_folios(folios, id);
    if (panel.folios.editing_set == folios) panel.folios.editing_set = id;
  }
  if (was_fresh && work.open_session == id) {
    // What is written by now belongs to the task, and the folder's draft to the next one.
    const Message written = composer.message();
    keep_draft(composer.owner, {}, cx);
    composer.owner = id;
    keep_draft(id, written, cx);
  }
  // Updates that came before the task could take them. extract removes them, so they are applied
  // once, and ahead of the new turn.
  if (auto early = engines.early.extract(task->engine->id())) {
    for (const json::Value& params : early.mapped()) update_session(*task, params, cx);
  }
  begin_turn(*task, std::move(*prompt), cx);
  if (was_fresh) {
    // A fresh task gets its record here, along with its first prompt.
    insert_task_record(id, task->folder, task->title.value_or(""));
    refresh_project_context(cx);  // the next new task's session
  }
  chat.show_end();
}

}  // namespace tarv::app
