// What the palette and the title bar's menu offer for the open conversation.
#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "native/folders.h"
#include "native/paths.h"
#include "src/app/app.h"
#include "src/state/markdown_export.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/text/secrets.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::app {

using i18n::tr;
using i18n::tr_args;

void TarvApp::export_task(Cx& cx) {
  const TaskState* task = work.active_thread();
  if (!task || task->items.empty()) return show_notice(tr("Open a task with messages to export it."), cx);
  const std::string title = task->title.value_or(tr("New task"));
  const std::string project =
      project::project_display_name(worktrees::Registry::load().project_root_for(task->folder));
  const std::string home = native::homeFolder().value_or("");
  const std::string downloads = paths::join({home, "Downloads"});
  // The text is made before the dialog opens, so the file holds the conversation as it was when
  // the export was asked for, even if a reply is still growing.
  const auto save = [&app = cx.app(), weak = cx.weak(),
                     text = task_markdown(title, project, task->folder, task->items)](
                        const std::optional<std::string>& path) {
    if (!path) return;
    weak.update(app, [&](TarvApp& self, Cx& cx) {
      const auto saved = fs::writeFile(fs::here, *path, text);
      self.show_notice(
          saved ? tr_args("Saved {name}", {{"name", std::string(paths::name(*path))}})
                : tr_args("Couldn't save the file: {error}", {{"error", fileErrorText(saved.error())}}),
          cx);
    });
  };
  // Starts in Downloads where that folder exists, otherwise in the home folder.
  cx.app().platform().ask_new_path(fs::exists(fs::here, downloads) ? downloads : home,
                                   export_file_name(title), save);
}

void TarvApp::retry_with_model(const std::string& model, Cx& cx) {
  const TaskState* task = work.active_thread();
  const UserMessage* last = nullptr;
  // Walks back from the end to the latest user message. Without a task the count is 0 and `last`
  // stays null, so the check below covers a missing task too.
  for (std::size_t i = task ? task->items.size() : 0; i-- > 0 && !last;)
    last = std::get_if<UserMessage>(&task->items[i]);
  if (!last) return show_notice(tr("Send a message first, then try it with another model."), cx);
  if (task->running) return show_notice(tr("Wait for this reply to finish, or stop it first."), cx);
  const ConfigOption* option = option_of(task->options, "model");
  if (!option) return;
  // Carries a copy of the message, as `last` points into the task's items. By the time this runs
  // the user may have opened another task or started a reply, so both are checked again.
  const auto send_again = [id = task->id, message = written_message(*last)](TarvApp& self, Cx& cx) {
    const TaskState* task = self.work.active_thread();
    if (task && task->id == id && !task->running) self.send_apart(message, cx);
  };
  set_config_option(std::string(option->id), model, cx, send_again);
}

void TarvApp::save_prompt(Cx& cx) {
  constexpr std::size_t most = 200;
  const std::string text(ui::trim_white_space(composer.input.read().content()));
  if (text.empty()) return show_notice(tr("Write a message first, then save it."), cx);
  // Checked before anything is stored; saved prompts outlive the composer's text.
  if (words::looks_like_secret(text))
    return show_notice(tr("This looks like it holds a key or token, so it wasn't saved."), cx);
  const auto saved = db::change_pref("saved_prompts", [&](json::Value& list) {
    // The new text goes first and its older copy is left out below, so saving a prompt again moves
    // it to the top.
    json::Array kept{json::Value(text)};
    if (list.array()) {
      for (const json::Value& each : *list.array()) {
        // The limit includes the new one: with 200 other prompts saved, 199 stay and the last
        // falls out. Entries that aren't strings are dropped as well.
        if (each.string() && *each.string() != text && kept.size() < most) kept.push_back(each);
      }
    }
    list = std::move(kept);
  });
  show_notice(saved ? tr("Saved. Open your prompts to use it again.") : saved.error(), cx);
}

void TarvApp::insert_prompt(const std::string& prompt, Cx& cx) {
  std::string text = composer.input.read().content();
  while (!text.empty() && ui::trim_white_space(text.substr(text.size() - 1)).empty()) text.pop_back();
  // White space at the end was cut above, so the prompt starts on the very next line: "Fix this  "
  // becomes "Fix this", a line break and the prompt.
  set_composer_text(text.empty() ? prompt : text + "\n" + prompt, cx);
  window.refocus_composer = true;
}

std::vector<std::size_t> TarvApp::found_messages() const {
  // A long conversation is searched once for each text, not with each frame. Views run on one thread.
  static struct {
    // Together the key of the cache: another task or another folded text starts it anew, and so
    // does a conversation that has become shorter.
    std::string task, text;
    std::size_t searched = 0;  // of the task's items
    std::vector<std::size_t> items;
  } found;
  const TaskState* task = work.active_thread();
  const std::string text = words::folded(ui::trim_white_space(find.input.read().content()));
  if (!task || text.empty()) return {};
  if (found.task != task->id || found.text != text || found.searched > task->items.size())
    found = {.task = task->id, .text = text};
  // The last one may have grown since.
  std::size_t next = found.searched == 0 ? 0 : found.searched - 1;
  // With 10 items searched, the search goes on at index 9. If 9 was a match it is taken out first,
  // or it would be listed twice.
  if (!found.items.empty() && found.items.back() == next) found.items.pop_back();
  for (; next < task->items.size(); next++) {
    const auto* prompt = std::get_if<UserMessage>(&task->items[next]);
    const auto* reply = std::get_if<AgentMessage>(&task->items[next]);
    const std::string* said = prompt ? &prompt->text : reply ? &reply->text : nullptr;
    if (said && words::folded(*said).contains(text)) found.items.push_back(next);
  }
  found.searched = task->items.size();
  return found.items;
}

void TarvApp::step_find(bool backwards, Cx& cx) {
  cx.notify();
  const TaskState* task = work.active_thread();
  const std::vector<std::size_t> found = found_messages();
  // A place found in another task says nothing here, so the search then starts without one.
  const std::optional<std::size_t> now = task && find.task == task->id ? find.item : std::nullopt;
  find.item = std::nullopt;
  if (found.empty()) return;
  // Without a place to go on from, the newest match comes first. From here on `task` can't be
  // null, as there would be no matches without it.
  std::size_t to = found.back();
  if (now && backwards) {
    // With matches at 2, 5 and 9 and the place at 5, backwards goes to 2 and forwards to 9.
    // Backwards from 2 wraps round to 9, and forwards from 9 to 2. The place itself need not be a
    // match any more.
    const auto next = std::ranges::lower_bound(found, *now);
    if (next != found.begin()) to = *(next - 1);
  } else if (now) {
    const auto next = std::ranges::upper_bound(found, *now);
    to = next == found.end() ? found.front() : *next;
  }
  // Its turn is among those that show, and open.
  std::size_t prompt = to;
  while (prompt > 0 && !std::holds_alternative<UserMessage>(task->items[prompt])) prompt--;
  const std::size_t turns = 1 + task->user_messages() - task->user_messages(prompt);
  std::size_t& shown = chat.shown_turns.try_emplace(task->id, ChatState::turns_at_once).first->second;
  // The number of turns shown only grows here, so a jump to a recent match doesn't hide older
  // turns that are already in view.
  shown = std::max(shown, turns);
  // The key is made from the index of the turn's prompt, not from that of the match, which may be
  // a reply further down.
  chat.expanded.insert("wk-" + task->id + "-" + std::to_string(prompt));
  find.task = task->id;
  find.item = to;
  *find.wants_row = *find.wants_place = true;
}

}  // namespace tarv::app
