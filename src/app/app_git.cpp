/*
 * Runs git work for the active project folder in the background and brings the results back into
 * the window's project state. Switching, creating and committing share one runner, which hands the
 * outcome to a member function, and a success there starts a fresh read of the repository. Reads
 * take a number from a shared counter, so that when several overlap only the newest may write the
 * branches and changed files on show.
 */
#include "engine/base/text/text.h"
#include "engine/base/version.h"
#include "src/app/app.h"
#include "src/project/git_actions.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"

namespace tarv::app {

namespace {

constexpr double settle_ms = 160;  // of changes that are read at once

// "Fix: the login" as "tarv/fix-the-login"; empty when nothing is left.
std::string branch_name(std::string_view typed) {
  const std::string lower = text::lowered(ui::trim_white_space(typed));
  // The prefix comes off however often it was typed, so "x", "tarv/x" and "tarv/tarv/x" all give
  // "tarv/x". This is a view into lower, which has to stay alive and unchanged while it is read.
  std::string_view rest = lower;
  while (rest.starts_with("tarv/")) rest.remove_prefix(5);
  std::string slug;
  // A run of other characters gives a single hyphen: in "Fix: the login" the colon adds one, and
  // the space after it finds the slug already ending in one.
  for (const char c : rest) {
    if (text::isLetterOrDigit(c)) {
      slug += c;
    } else if (!slug.empty() && !slug.ends_with('-')) {
      slug += '-';
    }
  }
  while (slug.ends_with('-')) slug.pop_back();
  return slug.empty() ? slug : "tarv/" + slug;
}

}  // namespace

void TarvApp::sync_project_state(Cx& cx) {
  const std::string folder = work.active_folder();
  if (folder.empty()) return;
  const bool known = project.folder == folder;
  // Another folder's state must not stay on show while the new one is read. For the same folder
  // the old state stays until the new one replaces it.
  if (!known) project.forget(folder);
  panel.files.stale = true;
  const std::uint64_t generation = ++project.generation;
  ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), folder, generation, known]() -> ui::Task<> {
    // The answer starts as false, so a task whose window can no longer be updated stops as well.
    const auto is_latest = [&] {
      bool latest = false;
      weak.update(app, [&](TarvApp& self, Cx&) { latest = self.project.generation == generation; });
      return latest;
    };
    // Three calls within 160 ms raise the generation three times, and the first two stop at the
    // next check, so the folder is read once. A newly opened folder is read without this wait.
    if (known) co_await ui::wait_ms(app, settle_ms);
    if (!is_latest()) co_return;
    const auto look = [folder] {
      return std::pair(project::project_git_state(folder), preview::find_index_html(folder));
    };
    auto [state, page] = co_await ui::run_in_background(app, look);
    // The read itself takes time, so a newer call may have come meanwhile, and its result must not
    // be overwritten by this older one.
    if (!is_latest()) co_return;
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.project.page = std::move(page);
      self.project.changes = std::move(state.files);
      self.project.branches = std::move(state.branches);
      self.project.suggestions = std::move(state.suggestions);
      self.project.branch = std::move(state.current_branch);
      cx.notify();
    });
  }).detach();
}

void TarvApp::run_git(std::function<Outcome<std::string>()> action,
                      void (TarvApp::*done)(const Outcome<std::string>& outcome, Cx& cx), Cx& cx) {
  ui::start_task(cx,
                 [&app = cx.app(), weak = cx.weak(), action = std::move(action), done,
                  folder = work.active_folder()]() -> ui::Task<> {
                   const Outcome<std::string> outcome = co_await ui::run_in_background(app, action);
                   weak.update(app, [&](TarvApp& self, Cx& cx) {
                     // The user may have gone to another project while git ran. What git did
                     // stands, but its outcome would be shown for the wrong folder, so it is
                     // dropped.
                     if (self.work.active_folder() != folder) return;
                     (self.*done)(outcome, cx);
                     cx.notify();
                   });
                 })
      .detach();
}

void TarvApp::switch_branch(const std::string& branch, Cx& cx) {
  run_git([folder = work.active_folder(), branch] { return project::switch_branch(folder, branch); },
          &TarvApp::branch_changed, cx);
}

void TarvApp::create_branch(const std::string& text, Cx& cx) {
  const std::string name = branch_name(text);
  if (name.empty()) {
    project.branch_error = i18n::tr("Enter a valid branch name.");
    return cx.notify();
  }
  run_git([folder = work.active_folder(), name] { return project::checkout_new_branch(folder, name); },
          &TarvApp::branch_changed, cx);
}

void TarvApp::branch_changed(const Outcome<std::string>& outcome, Cx& cx) {
  // A success also removes an earlier error. After a failure the typed name and the open menu
  // stay, ready for another try.
  project.branch_error = outcome ? std::nullopt : std::optional(outcome.error());
  if (!outcome) return;
  clear_input(project.branch_input, cx);
  window.open_menu = std::nullopt;
  window.refocus_composer = true;
  sync_project_state(cx);
}

void TarvApp::commit_changes(Cx& cx) {
  const std::string message(ui::trim_white_space(project.commit_input.read().content()));
  project.commit_status = i18n::tr(message.empty() ? "Enter a commit message." : "Committing…");
  cx.notify();
  if (message.empty()) return;
  // The blank line sets the last line apart from the message, as git expects of a trailer.
  const std::string text = message + "\n\nCo-authored-by: Tarv <" TARV_CONTACT ">";
  run_git([folder = work.active_folder(), text] { return project::commit_all(folder, text); },
          &TarvApp::committed, cx);
}

void TarvApp::committed(const Outcome<std::string>& outcome, Cx& cx) {
  if (outcome) {
    clear_input(project.commit_input, cx);
    sync_project_state(cx);
  }
  // After the cleared input has told of its change, which takes the line away.
  cx.app().defer([weak = cx.weak(), status = outcome ? *outcome : outcome.error()](ui::App& app) {
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      self.project.commit_status = status;
      cx.notify();
    });
  });
}

void TarvApp::clear_input(const ui::Entity<ui::TextInput>& input, Cx& cx) {
  input.update(
      cx, [](ui::TextInput& self, ui::Context<ui::TextInput>& input_cx) { self.set_text("", input_cx); });
}

}  // namespace tarv::app
