/*
 * Builds the application's state, draws it and shuts it down. Creation makes the inputs and then
 * restores what the store remembers; the first frame posts the background work, which from then on
 * carries engine events from the channel to handle_engine_message. Notices share one line and one
 * timer. Closing moves unsent prompts into drafts before the drafts are written, so its order
 * matters.
 */
#include "src/app/app.h"

#include "engine/base/files/files.h"
#include "src/store/db.h"
#include "src/system/crashes.h"
#include "src/text/i18n.h"
#include "src/ui/translator.h"

namespace tarv::app {

using ui::TextInput;
using ui::TextInputEvent;

ui::Entity<TarvApp> TarvApp::create(ui::App& app, Outside outside) {
  const auto entity = app.create<TarvApp>([&](Cx& cx) {
    TarvApp self(std::move(outside), cx);
    self.create_inputs(cx);
    return self;
  });
  // A separate step: inside the factory `self` is still a local about to be moved, while here the
  // entity stands in its final place.
  entity.update(app, [](TarvApp& self, Cx& cx) { self.restore(cx); });
  return entity;
}

ui::Element TarvApp::render(ui::Window& window, Cx& cx) {
  // The exchange empties the wish, so the focus moves once and not again with each frame.
  if (const ui::FocusHandle focus = std::exchange(this->window.focus, {})) {
    window.focus(focus);
    window.show_focused();
  }
  // A press on what takes no text leaves the focus to the window: whoever types then means the composer.
  const bool takes_text = !this->window.has_page() && !this->window.open_menu && !this->window.media &&
                          !palette.mode && !settings.onboarding.step;
  const bool unused = takes_text && window.has_focus(this->window.root_focus);
  // The exchange stands on the left so that it runs in every case. Behind `unused` it could be
  // skipped, and the flag would pull the focus back in a later frame.
  if (std::exchange(this->window.refocus_composer, false) || unused)
    window.focus(composer.input.read().focus_handle());
  time_notice(cx);
  // Nothing shall hold up the first frame.
  if (!std::exchange(has_drawn_, true)) {
    // Posted, not called, so that this frame is returned before the work begins.
    cx.app().executor().post([&app = cx.app(), weak = cx.weak()] {
      weak.update(app, [](TarvApp& self, Cx& cx) { self.start_background_work(cx); });
    });
  }
  return outside_.draw(*this, window, cx);
}

void TarvApp::create_inputs(Cx& cx) {
  cx.app().set_global(ui::Translator{i18n::tr});  // for their placeholders
  const struct {
    ui::Entity<TextInput>& input;
    const char* placeholder;
    bool multiline = false;
  } inputs[] = {
      {composer.input, "Ask anything, / for commands", true},
      {composer.model_search, "Search models"},
      {composer.answer, "Type your own answer"},
      {palette.input, "Type a command"},
      {find.input, "Find in conversation"},
      {sidebar.search, "Search tasks"},
      {sidebar.rename_input, "Project name"},
      {panel.files.search, "Search files"},
      {panel.preview_address, "Enter URL or localhost port"},
      {project.branch_input, "New branch name..."},
      {project.commit_input, "Commit message..."},
      {settings.filter, "Search settings"},
      {settings.provider_search, "Search providers..."},
      {settings.name, "openrouter"},
      {settings.address, "https://host/v1"},
      {settings.model, "model-id"},
      {settings.proxy, "http://host:8080"},
      {settings.no_proxy, "localhost,*.example.com"},
      {settings.hex, "#4f8cff"},
  };
  // The table holds references, so this assigns the members of the state, although `each` is
  // const.
  for (const auto& each : inputs)
    each.input = TextInput::create(cx, each.placeholder, {.multiline = each.multiline});
  // These two need options that the table has no column for.
  settings.key = TextInput::create(cx, "Paste API key", {.masked = true});
  panel.folios.editor =
      TextInput::create(cx, "", {.multiline = true, .enter_breaks_lines = true, .most_rows = 24});
  listen_to_inputs(cx);
}

void TarvApp::restore(Cx& cx) {
  const Preferences& preferences = db::preferences();
  window.notice = db::app_db().take_problem();
  // One notice has room. When the store had a problem, the crash is not marked as seen either and
  // can be told at the next start. A missing folder, below, replaces both.
  if (!window.notice) tell_of_crash(cx);
  work.cwd = preferences.text("last_cwd").value_or("");
  if (project::is_project_hidden(work.cwd)) work.cwd.clear();
  if (!work.cwd.empty() && !fs::exists(fs::here, work.cwd)) {
    window.notice = i18n::tr_args("The folder {path} is no longer there.", {{"path", work.cwd}});
    work.cwd.clear();
  }
  for (const std::string& id : db::pref_list("archived_threads")) work.archived.insert(id);
  for (const std::string& id : db::pref_list("pinned_threads")) work.pinned.insert(id);
  for (const std::string& path : db::pref_list("collapsed_projects")) {
    // Normalized again, so that the keys have one form; a path that comes out empty is dropped.
    const std::string key = project::normalize_path(path);
    if (!key.empty()) sidebar.folded_projects.insert(key);
  }
  if (!preferences.flag("onboarded", false)) {
    settings.onboarding.step = 0;
    refresh_providers(cx);
  }
  window.refocus_composer = true;
  // Must come before show_draft, which fills the composer from the drafts: the other way round,
  // the saved tags and attachments would be missing there.
  load_draft_parts();
  if (!work.cwd.empty()) show_draft(work.cwd, cx);
}

void TarvApp::tell_of_crash(Cx& cx) {
  const std::string report = system::latest_crash_report().value_or("");
  // The number behind the last dash of the report's name. "a-1700.txt" gives 1700, as strtoull
  // stops at the dot. Without a dash, rfind gives npos, and npos + 1 is 0, so the whole text is
  // read. An empty report gives 0, which the comparison below always turns away.
  const std::uint64_t number = std::strtoull(report.c_str() + report.rfind('-') + 1, nullptr, 10);
  const auto seen = db::get_pref("crash_seen");
  if (number <= (seen ? seen->unsignedInteger().value_or(0) : 0)) return;
  window.notice = i18n::tr("Tarv quit unexpectedly last time. The report is in Settings, About.");
  // Remembered, so that the same report is not told again at the next start.
  run_in_background([number] { return db::set_pref("crash_seen", number); }, cx);
}

EngineEvents TarvApp::event_sink() const {
  // Captures the channel and not `this`, so the sink does not depend on where the state lives.
  return [events = events_](EngineEvent event) { events.send(std::move(event)); };
}

void TarvApp::start_background_work(Cx& cx) {
  ui::App& app = cx.app();
  // What engines say: whole batches between two frames.
  window.running.push_back(ui::start_task(app, [&app, weak = cx.weak(), events = events_]() -> ui::Task<> {
    // One event from receive and up to 63 from take go into one update. With 150 waiting, that
    // makes updates of 64, 64 and 22.
    constexpr std::size_t most = 64;
    while (true) {
      std::optional<EngineEvent> first = co_await events.receive();
      weak.update(app, [&](TarvApp& self, Cx& cx) {
        if (!first) return;  // a turn's end has taken it
        self.handle_engine_message(std::move(*first), cx);
        for (std::size_t i = 1; i < most; i++) {
          std::optional<EngineEvent> next = events.take();
          if (!next) break;
          self.handle_engine_message(std::move(*next), cx);
        }
      });
      // Gives the thread back between batches, so that a talkative engine can't keep frames from
      // being drawn.
      co_await ui::wait_ms(app, 0);
    }
  }));
  refresh_threads(cx);
  if (!work.cwd.empty()) refresh_project_context(cx);
  app.executor().in_background(checkpoints::prune_stale_stores);
}

// A reply comes at once, what the engine said before it may still wait.
void TarvApp::handle_waiting_messages(Cx& cx) {
  std::vector<EngineEvent> ends;  // of engines; a reply that came before one still counts
  while (std::optional<EngineEvent> event = events_.take()) {
    if (event->kind == EngineEvent::Kind::exited) {
      ends.push_back(std::move(*event));
    } else {
      handle_engine_message(std::move(*event), cx);
    }
  }
  // Sent back after the loop has emptied the channel. Inside the loop they would be taken out
  // again at once, and it would not end.
  for (EngineEvent& end : ends) events_.send(std::move(end));
}

// It goes by itself, unless another one has taken its place.
void TarvApp::time_notice(Cx& cx) {
  constexpr double notice_ms = 8000;
  // Runs with each frame, so a text whose timer already runs must not start another. Once the
  // notice is gone, timed_notice becomes empty too, and the same text shown later gets its full
  // eight seconds.
  if (window.notice.value_or("") == window.timed_notice) return;
  window.timed_notice = window.notice.value_or("");
  if (!window.notice) return;
  window.notice_timer = ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    co_await ui::wait_ms(app, notice_ms);
    weak.update(app, [](TarvApp& self, Cx& cx) {
      self.window.notice = std::nullopt;
      cx.notify();
    });
  });
}

void TarvApp::close(Cx& cx) {
  // First of all, since this changes drafts that are written further down.
  for (auto& [id, task] : work.tasks) give_back_queue(task, cx);
  // What stands in the composer goes into its draft. The saver task this may start is not waited
  // for: write_drafts below stores the texts directly.
  keep_draft(composer.owner, composer.message(), cx);
  save_draft_parts();
  (void)write_drafts(take_unsaved_drafts());
  // These would keep the program running.
  turns.workers.close();
  for (auto& [id, task] : work.tasks) {
    if (task.running) record_turn(task, cx);
  }
  if (settings.sign_in) settings.sign_in->cancel();
  if (window.update.cancel) window.update.cancel->cancel();
  task_search_ = {};
}

void TarvApp::show_notice(std::string text, Cx& cx) {
  window.notice = std::move(text);
  cx.notify();
}

}  // namespace tarv::app
