/*
 * Turns the composer's open trigger into a ranked list of entries and carries out the one that the
 * user picks. completions() takes commands from a fixed table and the active task. Skills and
 * files are read in the background, so their list starts empty and fills at a later draw.
 * complete() then changes the composer or the app by the entry's kind, relying on the name that
 * completions() put there.
 */
#include "src/views/composer/completion.h"

#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/project/file_list.h"
#include "src/system/skills.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::views {

using app::ComposerTrigger;
using app::TarvApp;
using i18n::tr;
using Kind = Completion::Kind;
using Cx = TarvApp::Cx;

namespace {

// Equal ranks keep this order in the menu. The descriptions are translated in commands(), not
// here.
const Completion own_commands[] = {
    {Kind::mode, "plan", "Plan the work, then work the plan"},
    {Kind::mode, "goal", "Keep working until the goal is met"},
    {Kind::mode, "forge", "Full SDLC, delivered on verified results"},
    {Kind::new_task, "new", "Start a new task"},
    {Kind::page, "settings", "Open settings"},
    {Kind::page, "providers", "Connect a provider"},
    {Kind::page, "shortcuts", "Keyboard shortcuts"},
};

// "settings" has no case of its own and reaches the general page through the last line, as would a
// page name added to the table but not here.
app::SettingsPage page_of(std::string_view name) {
  if (name == "providers") return app::SettingsPage::providers;
  if (name == "shortcuts") return app::SettingsPage::shortcuts;
  return app::SettingsPage::general;
}

// Read anew each time that a menu opens: it lives for as long as the menu shows.
template <class T>
struct Read {
  // Empty until the reading ends, which looks the same as a folder with nothing in it.
  std::vector<T> values;
  ui::Task<> reading;
};
// The name is the key of the state, so it includes the folder: another folder gets a reading of
// its own. The job runs in the background and must own what it uses, which is why the callers
// capture the folder by value.
template <class T, class Job>
std::vector<T> read_once(ui::Window& window, const std::string& name, Job job) {
  const auto state = window.element_state<Read<T>>(name, [&](ui::Context<Read<T>>& cx) {
    Read<T> out;
    // The state is held weakly, because the menu may be closed before the job is done.
    out.reading = ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), job]() -> ui::Task<> {
      std::vector<T> values = co_await ui::run_in_background(app, job);
      weak.update(app, [&](Read<T>& self, ui::Context<Read<T>>& cx) {
        self.values = std::move(values);
        // Without this the menu would stay empty until something else caused a draw.
        cx.notify();
      });
    });
    return out;
  });
  return state.read().values;
}

// The exact name first, then names that begin so, then descriptions with such a word.
int rank(const Completion& entry, const std::string& query) {
  // The query is compared as it comes, so it must already have the form that words::folded gives.
  // An empty query begins every name, so then no entry ranks below 1.
  const std::string name = words::folded(entry.name);
  if (name == query) return 0;
  if (name.starts_with(query)) return 1;
  // Descriptions count from three bytes on: "pl" is looked for in names alone, "pla" also finds
  // "Looks at the plan". Rank 3 means no match.
  return query.size() > 2 && words::folded(entry.description).contains(query) ? 2 : 3;
}

// Drops what ranks beyond `worst`, then sorts stably so that equals keep their order. For "plan"
// with a limit of 2, "plan" (0) comes before "planets" (1) and a "doctor" described as "Looks at
// the plan" (2).
std::vector<Completion> best(std::vector<Completion> all, const std::string& query, int worst) {
  std::erase_if(all, [&](const Completion& entry) { return rank(entry, query) > worst; });
  std::ranges::stable_sort(all, {}, [&](const Completion& entry) { return rank(entry, query); });
  return all;
}

// The app's own commands are there without a task. A task's command with the same name as one of
// them is left out, so a name never has two meanings in the menu.
std::vector<Completion> commands(const TarvApp& app) {
  std::vector<Completion> out;
  for (const Completion& own : own_commands) out.push_back({own.kind, own.name, tr(own.description)});
  const app::TaskState* task = app.work.active_thread();
  if (!task) return out;
  for (const app::AvailableCommand& command : task->commands) {
    if (std::ranges::find(own_commands, command.name, &Completion::name) == std::end(own_commands))
      out.push_back({Kind::command, command.name, tr(command.description)});
  }
  return out;
}

// The composer's text up to the sign that opened the menu.
std::string text_before(const TarvApp& app, char sign) {
  const std::string& text = app.composer.input.read().content();
  // rfind gives npos when the sign is missing, and the minimum turns that into the whole text.
  // "Read @no" becomes "Read ".
  return text.substr(0, std::min(text.rfind(sign), text.size()));
}

// The skill becomes a tag and its "$" word leaves the text. Blanks and line ends before it shrink
// to one space, so that typing can go on; if nothing else was written, the text ends up empty.
void complete_skill(TarvApp& app, const std::string& name, Cx& cx) {
  std::string text = text_before(app, '$');
  while (text.ends_with(' ') || text.ends_with('\n')) text.pop_back();
  if (!text.empty()) text += ' ';
  app.composer.add_tag("$" + name);
  app.set_composer_text(std::move(text), cx);
}

// "rename" still needs a name, so it is put into the composer with a space after it. Other
// commands are sent at once.
void complete_command(TarvApp& app, const Completion& choice, Cx& cx) {
  if (choice.name == "rename") return app.set_composer_text("/rename ", cx);
  app.send_message("/" + choice.name, cx);
}

}  // namespace

std::vector<Completion> completions(const TarvApp& app, ui::Window& window) {
  if (!app.composer.trigger) return {};
  const auto& [kind, query] = *app.composer.trigger;
  if (kind == ComposerTrigger::Kind::command) return best(commands(app), query, 2);
  std::vector<Completion> out;
  const std::string& folder = app.work.active_folder();
  if (kind == ComposerTrigger::Kind::skill) {
    const auto list = [folder] { return user_skills::skills_in(folder); };
    for (const InstalledSkill& skill : read_once<InstalledSkill>(window, "skills-" + folder, list))
      out.push_back({Kind::skill, skill.name, skill.description});
    // A limit of 1 leaves out skills that match by description alone, unlike commands.
    return best(std::move(out), query, 1);
  }
  const auto list = [folder] { return project::list_files(folder); };
  const std::vector<std::string> files = read_once<std::string>(window, "files-" + folder, list);
  for (const std::string& path : project::matching_files(files, query)) {
    // The description is the parent folder with its slash. A folder's own final slash is cut
    // first: "src/app/" gives "src/", not "src/app/". At the top level rfind returns npos, adding
    // 1 wraps it to 0, and the description is empty. label_of() relies on this being the beginning
    // of the name.
    const std::string_view whole = std::string_view(path).substr(0, path.size() - path.ends_with('/'));
    out.push_back({Kind::file, path, std::string(whole.substr(0, whole.rfind('/') + 1))});
  }
  return out;
}

void complete(TarvApp& app, const Completion& choice, Cx& cx) {
  app.window.refocus_composer = true;
  switch (choice.kind) {
    // A mode is kept as a tag that goes with the message still to be written, so nothing is sent
    // yet.
    case Kind::mode:
      app.composer.add_tag("/" + choice.name);
      app.set_composer_text("", cx);
      break;
    case Kind::new_task:
      app.set_composer_text("", cx);
      app.new_task(cx);
      break;
    case Kind::page:
      app.set_composer_text("", cx);
      app.open_settings(page_of(choice.name), cx);
      break;
    case Kind::command:
      complete_command(app, choice, cx);
      break;
    case Kind::skill:
      complete_skill(app, choice.name, cx);
      break;
    case Kind::file: {
      // Names of files are relative to the active folder, while attachments take the joined path,
      // without the slash that marks a folder.
      std::string path = paths::join({app.work.active_folder(), choice.name});
      if (path.ends_with('/')) path.pop_back();
      app.set_composer_text(text_before(app, '@'), cx);
      app.attach({path}, cx);
    }
  }
  cx.notify();
}

}  // namespace tarv::views
