// The desktop's own tools, called by the engine's model.
#include "engine/base/text/text.h"
#include "src/app/app.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {

// A question that a tool's thread waits for. When nobody is left to answer, the answer is no.
class Question {
 public:
  // The permission request holds the question. When its last copy goes, for instance because the
  // task was deleted, the tool's thread is released with a no.
  ~Question() { answer(false); }
  void answer(bool yes) {
    const std::lock_guard lock(state_->mutex);
    // The first answer stands, so the no from the destructor changes nothing after a yes.
    if (!state_->answer) state_->answer = yes;
    state_->answered.notify_all();
  }
  // For the tool's thread; the end of the turn is a no.
  std::function<bool()> waiter(const CancelToken& turn) const {
    // Holds the state and not the Question. Otherwise the waiting thread would keep the question
    // alive, and its destructor could not answer for a request that is gone.
    return [state = state_, turn] {
      std::unique_lock lock(state->mutex);
      while (!state->answer && !turn.cancelled())
        state->answered.wait_for(lock, std::chrono::milliseconds(200));
      return state->answer.value_or(false);
    };
  }

 private:
  struct State {
    std::mutex mutex;
    std::condition_variable answered;
    std::optional<bool> answer;
  };
  std::shared_ptr<State> state_ = std::make_shared<State>();
};

PermissionRequest request_of(const std::string& title, const std::string& subject, json::Value id,
                             std::shared_ptr<Question> question) {
  return {
      .title = title,
      .kind = "execute",
      .subject = subject,
      .options = {{"yes", i18n::tr("Allow"), "allow_once"}, {"no", i18n::tr("Don't allow"), "reject_once"}},
      .id = std::move(id),
      .answer = [question = std::move(question)](const std::optional<std::string>& option) {
        // Only the option "yes" allows. No option at all compares unequal and is a no.
        question->answer(option == "yes");
      }};
}

json::Value content(std::string text) {
  return json::Object{{"content", std::move(text)}};
}

}  // namespace

// Runs on the main thread and sorts a call three ways: unknown tools are refused, the checklist is
// answered at once, and the rest go to the tool runner, whose `ask` and `answer` come back to the
// main thread through posts.
void TarvApp::call_tool(TaskState& task, const EngineEvent& event, Cx& cx) {
  const std::string name(json::textMember(event.params, "name"));
  const json::Value* given = event.params.find("input");
  // Input that is missing or not an object becomes an empty object, so that tools can look up
  // members in any case.
  json::Value input = given && given->object() ? *given : json::Value(json::Object{});
  // Without a tool runner each call counts as unknown.
  const app_tools::AnsweredBy by =
      outside_.tools ? app_tools::answered_by(name) : app_tools::AnsweredBy::nobody;
  if (by == app_tools::AnsweredBy::nobody) return task.engine->respond_method_not_found(event.id);
  if (by == app_tools::AnsweredBy::window) {
    task.set_plan(read_checklist_items(input.find("items")), cx.app().now());
    return task.engine->respond(event.id, content("Checklist updated."));
  }

  ui::App& app = cx.app();
  const auto start = turns.starts.find(task.id);
  // Without a started turn the token is a plain one that belongs to no turn.
  const CancelToken turn = start == turns.starts.end() ? CancelToken() : start->second.cancel.token();
  // Called on the tool's thread, which it blocks until there is an answer. It holds the task's id
  // and not the task, which may be gone by the time the post runs.
  const auto ask = [&app, weak = cx.weak(), turn, session = task.id, id = event.id](
                       const std::string& title, const std::string& subject) {
    auto question = std::make_shared<Question>();
    // Taken before the question moves into the post. From then on only the request owns the
    // question: if the task is gone or no longer running, the request is dropped and the wait ends
    // with a no.
    const auto wait = question->waiter(turn);
    app.executor().post([&app, weak, session, request = request_of(title, subject, id, std::move(question))] {
      weak.update(app, [&](TarvApp& self, Cx& cx) {
        TaskState* task = self.work.task(session);
        if (task && task->running) self.add_permission(*task, request, cx);
      });
    });
    return wait();
  };
  // Listing, searching and a missing action only read. Other actions of memory_manage count as a
  // change to the notes.
  const bool changes_notes =
      name == "memory_manage" && !text::isOneOf(json::textMember(input, "action"), {"", "list", "search"});
  const auto answer = [&app, weak = cx.weak(), engine = task.engine, id = event.id, name, changes_notes,
                       session = task.id](std::string text) {
    // Looked at before the text is moved into the reply. The tool's answer is the only sign of a
    // saved folio, so this prefix has to match its wording.
    const bool saved = text.starts_with("Folio '");
    engine->respond(id, content(std::move(text)));
    // Engines get the notes when they start.
    if (changes_notes)
      app.executor().post([&app, weak, session] {
        weak.update(app, [&](TarvApp& self, Cx& cx) { self.notes_changed(session, cx); });
      });
    if (name != "folio") return;
    app.executor().post([&app, weak, session, saved] {
      weak.update(app, [&](TarvApp& self, Cx& cx) { self.folios_changed(session, saved, cx); });
    });
  };
  outside_.tools->start({.name = name,
                         .input = std::move(input),
                         .session = task.id,
                         .folder = task.folder,
                         .cancel = turn,
                         .ask = ask},
                        answer);
}

// What the open task's agent has written shows at once, unless the user is writing there.
void TarvApp::folios_changed(const std::string& session, bool saved, Cx& cx) {
  if (work.open_session != session) return;
  // A call that saved nothing still refreshes the list, but neither changes the selection to the
  // latest nor opens the tab.
  const bool shows = saved && !panel.folios.editing;
  refresh_folios(cx, shows);
  if (shows) open_right_panel_tab({PanelTab::Kind::folios}, cx);
}

// The key that folios are kept under: the open task's id once it has been used, before that the
// active folder, and "default" without a folder.
std::string TarvApp::folio_set() const {
  const TaskState* task = work.active_thread();
  if (work.open_session && !(task && task->is_unused())) return *work.open_session;
  return work.active_folder().empty() ? "default" : work.active_folder();
}

void TarvApp::refresh_folios(Cx& cx, bool show_latest) {
  // Noted before the reading starts, so that a result can tell whether its set is still the one
  // wanted.
  const std::string set = panel.folios.asked = folio_set();
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), set, show_latest]() -> ui::Task<> {
    const auto list = [set] { return folios::list_folios(set); };
    std::vector<Folio> folios = co_await ui::run_in_background(app, list);
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      FoliosState& shown = self.panel.folios;
      if (shown.asked != set) return;  // another task shows by now
      // Keeps the selected folio if it is still in the list, else takes the first. With an empty
      // list this is the end, so nothing is selected and the scroll goes to 0.
      auto selected = std::ranges::find(folios, shown.selected, &Folio::id);
      if (selected == folios.end() || show_latest) selected = folios.begin();
      shown.selected = folios.empty() ? std::nullopt : std::optional(selected->id);
      shown.tab_scroll.scroll_to_item(static_cast<std::size_t>(selected - folios.begin()));
      shown.set = set;
      // Moved last, because `selected` points into the list and the lines above still measure from
      // its beginning.
      shown.list = std::move(folios);
      cx.notify();
    });
  }).detach();
}

}  // namespace tarv::app
