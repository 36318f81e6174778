#include "src/app/app.h"
#include "src/store/db.h"
#include "src/text/i18n.h"

namespace tarv::app {

namespace {
constexpr double settle_ms = 180;  // of typing that is written at once
}

void TarvApp::composer_changed(Cx& cx) {
  const std::string& text = composer.input.read().content();
  const auto trigger = composer_trigger(text);
  if (composer.trigger != trigger) composer.picked = 0;
  composer.trigger = trigger;
  // A begun task's text is kept when another one opens.
  const TaskState* task = work.active_thread();
  if (!work.open_session || (task && task->is_unused())) save_draft(text, cx);
  cx.notify();
}

void TarvApp::save_draft(std::string text, Cx& cx) {
  const auto known = work.drafts.find(work.cwd);
  if (known == work.drafts.end() ? text.empty() : known->second == text) return;
  work.drafts[work.cwd] = std::move(text);
  unsaved_drafts_.insert(work.cwd);
  if (!draft_saver_.is_done()) return;
  draft_saver_ = ui::start_task(cx, [&app = cx.app(), weak = cx.weak()]() -> ui::Task<> {
    // Also what is typed while it saves.
    while (true) {
      co_await ui::wait_ms(app, settle_ms);
      std::map<std::string, std::string> drafts;
      weak.update(app, [&](TarvApp& self, Cx&) { drafts = self.take_unsaved_drafts(); });
      if (drafts.empty()) co_return;
      const auto save = [drafts] { return save_drafts(drafts); };
      const Outcome<> saved = co_await ui::run_in_background(app, save);
      if (!saved) weak.update(app, [&](TarvApp& self, Cx& cx) { self.show_notice(saved.error(), cx); });
    }
  });
}

std::map<std::string, std::string> TarvApp::take_unsaved_drafts() {
  std::map<std::string, std::string> drafts;
  for (const std::string& folder : std::exchange(unsaved_drafts_, {})) drafts[folder] = work.drafts[folder];
  return drafts;
}

Outcome<> TarvApp::save_drafts(const std::map<std::string, std::string>& drafts) {
  for (const auto& [folder, text] : drafts) {
    if (const auto saved = db::save_draft(folder, text); !saved) return saved;
  }
  return {};
}

void TarvApp::load_draft(Cx& cx) {
  if (!work.drafts.contains(work.cwd)) work.drafts[work.cwd] = db::get_draft(work.cwd).value_or("");
  set_composer_text(work.drafts[work.cwd], cx);
}

void TarvApp::stash_composer_text() {
  const TaskState* task = work.active_thread();
  if (!work.open_session || (task && task->is_unused())) return;  // its text is the folder's draft
  work.task_drafts[*work.open_session] = composer.input.read().content();
}

void TarvApp::set_composer_text(std::string text, Cx& cx) {
  composer.trigger = composer_trigger(text);
  composer.picked = 0;
  composer.input.update(cx, [&](ui::TextInput& input, ui::Context<ui::TextInput>& input_cx) {
    input.set_text(std::move(text), input_cx);
  });
}

void TarvApp::attach(const std::vector<std::string>& paths, Cx& cx) {
  for (const std::string& path : paths) composer.attach(path);
  cx.notify();
}

void TarvApp::pick_attachments(Cx& cx) {
  cx.app().platform().ask_paths({.many = true, .prompt = i18n::tr("Attach")},
                                [&app = cx.app(), weak = cx.weak()](const std::vector<std::string>& paths) {
                                  weak.update(app, [&](TarvApp& self, Cx& cx) { self.attach(paths, cx); });
                                });
}

}  // namespace tarv::app
