/*
 * Makes the palette's entries for its three modes and opens the palette and the find bar.
 * palette_entries takes the list for the current mode, filters and ranks it by the typed text,
 * cuts it to a limit and may put a row for saving the draft on top. Each entry carries a function
 * to run, which holds copies of what it needs because the list is rebuilt often. Opening resets
 * the shared palette state and moves the keyboard, so refocus_composer has to be cleared on the
 * way.
 */
#include "src/views/overlays/palette_entries.h"

#include "src/store/db.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"
#include "src/views/sidebar/sidebar.h"

namespace tarv::views {

using app::PanelTab;
using app::SettingsPage;
using app::TarvApp;
using i18n::tr;
using ui::Window;
using Cx = TarvApp::Cx;
using Mode = app::PaletteState::Mode;
using Entries = std::vector<PaletteEntry>;

namespace {

constexpr std::size_t most_entries = 60, few_tasks = 6;

// Folded in the same way as the labels in best(), so that the two can be compared.
std::string typed(const TarvApp& app) {
  return words::folded(ui::trim_white_space(app.palette.input.read().content()));
}

// Turns a method of the app into an entry's function; the window is passed to each entry but not
// needed here.
auto calls(void (TarvApp::*act)(Cx&)) {
  return [act](TarvApp& app, Window&, Cx& cx) { (app.*act)(cx); };
}
auto shows(PanelTab::Kind kind) {
  return [kind](TarvApp& app, Window&, Cx& cx) {
    app.window.settings_open = false;
    app.open_right_panel_tab({.kind = kind}, cx);
  };
}

void add_extra(const Extra& extra, Entries& out) {
  if (!has_extra(extra.id)) return;
  out.push_back({tr(extra.title), "", extra.icon,
                 [id = extra.id](TarvApp& app, Window& window, Cx& cx) { run_extra(id, app, window, cx); }});
}

void add_task_actions(const TarvApp& app, Entries& out) {
  const app::TaskState* task = app.work.active_thread();
  if (task && task->running) out.push_back({tr("Stop task"), "", "stop", calls(&TarvApp::stop_task)});
  // An extra that works on a conversation needs something in it; a waiting permission counts too.
  // open_find makes the same test.
  if (!task || (task->items.empty() && task->permissions.empty())) return;
  for (const Extra& extra : extras) {
    // commands() adds the prompts itself, so that they are offered without a conversation too.
    if (extra.id != "prompts") add_extra(extra, out);
  }
  out.push_back({tr("Fork task"), "", "fork",
                 [id = task->id](TarvApp& app, Window&, Cx& cx) { app.fork_task(id, cx); }});
}

// The latest first; without a search only a few.
void add_tasks(const TarvApp& app, bool searching, Entries& out) {
  // Pointers are enough for sorting, as the projects don't change during this call.
  std::vector<std::pair<const ProjectGroup*, const ThreadEntry*>> tasks;
  for (const ProjectGroup& project : app.work.projects) {
    for (const ThreadEntry& task : project.threads) {
      // The open task is left out, since choosing it would lead nowhere new.
      if (!app.work.archived.contains(task.id) && task.id != app.work.open_session)
        tasks.emplace_back(&project, &task);
    }
  }
  // Descending by the time of update; tasks with equal times keep the order of the projects.
  std::ranges::stable_sort(tasks, std::greater(), [](const auto& pair) { return pair.second->updated; });
  if (!searching && tasks.size() > few_tasks) tasks.resize(few_tasks);
  for (const auto& [project, task] : tasks) {
    out.push_back({task->title, project->name, "task",
                   [task = *task](TarvApp& app, Window&, Cx& cx) { app.open_thread(task, cx); }});
  }
}

void add_pages(Entries& out) {
  static constexpr std::pair<const char*, SettingsPage> pages[] = {
      {"General", SettingsPage::general},     {"Appearance", SettingsPage::appearance},
      {"Extras", SettingsPage::extras},       {"Shortcuts", SettingsPage::shortcuts},
      {"Providers", SettingsPage::providers}, {"Agent & Runtime", SettingsPage::runtime},
      {"Usage", SettingsPage::usage},         {"About", SettingsPage::about}};
  for (const auto& [name, page] : pages) {
    out.push_back({tr(name), tr("Settings"), "settings",
                   [page](TarvApp& app, Window&, Cx& cx) { app.open_settings(page, cx); }});
  }
}

// The order here is the order shown without a query, and it also decides between entries of equal
// rank in best(). Toggles and settings pages appear only in a search, which keeps the first list
// short.
Entries commands(const TarvApp& app, bool searching) {
  Entries out;
  out.push_back({tr("New task"), "", "compose", calls(&TarvApp::new_task)});
  add_task_actions(app, out);
  // Taken by its place: this counts on the second of the extras being the prompts, the one
  // add_task_actions skips.
  add_extra(extras[1], out);
  out.push_back({tr("Review changes"), "", "tab-review", shows(PanelTab::Kind::review)});
  out.push_back({tr("Browse files"), "", "tab-files", shows(PanelTab::Kind::files)});
  out.push_back({tr("Open folder"), "", "folder-open", calls(&TarvApp::pick_folder)});
  if (searching) {
    out.push_back({tr("Toggle sidebar"), "", "sidebar",
                   [](TarvApp& app, Window&, Cx& cx) { toggle_sidebar(app, cx); }});
    out.push_back({tr("Toggle side panel"), "", "panel", calls(&TarvApp::toggle_right_panel)});
  }
  add_tasks(app, searching, out);
  if (searching) add_pages(out);
  return out;
}

Entries saved_prompts() {
  Entries out;
  for (const std::string& prompt : db::pref_list("saved_prompts")) {
    // The label is just a snippet, so a search looks at that and not at the rest of the prompt;
    // the function holds the full text.
    out.push_back({words::first_line_snippet(prompt), "", "chat",
                   [prompt](TarvApp& app, Window&, Cx& cx) { app.insert_prompt(prompt, cx); }});
  }
  return out;
}

Entries other_models(const TarvApp& app) {
  Entries out;
  const app::ConfigOption* model = app::option_of(app.options_in_force(), "model");
  if (!model) return out;
  for (const app::ConfigChoice& choice : model->choices) {
    if (choice.value == model->current_value) continue;
    out.push_back(
        {brand::display_name(choice.name),
         choice.group.value_or(choice.value.substr(0, choice.value.find('/'))), "retry",
         [value = choice.value](TarvApp& app, Window&, Cx& cx) { app.retry_with_model(value, cx); }});
  }
  return out;
}

// Every word must be there; names that begin so come first, then those with such a word.
Entries best(Entries all, const std::string& query) {
  const std::vector<std::string_view> wanted = words::split_words(query);
  std::vector<std::pair<int, PaletteEntry>> ranked;
  for (PaletteEntry& entry : all) {
    const std::string label = words::folded(entry.label), text = label + " " + words::folded(entry.hint);
    if (!std::ranges::all_of(wanted, [&](std::string_view word) { return text.contains(word); })) continue;
    const bool has_word = std::ranges::any_of(words::split_words(label),
                                              [&](std::string_view word) { return word.starts_with(query); });
    // The label was folded into a string of its own above, so the entry can be moved away here.
    ranked.emplace_back(label.starts_with(query) ? 0 : has_word ? 1 : 2, std::move(entry));
  }
  // Stable, so entries of one rank keep the order in which they were added.
  std::ranges::stable_sort(ranked, {}, &std::pair<int, PaletteEntry>::first);
  Entries out;
  for (auto& [rank, entry] : ranked) out.push_back(std::move(entry));
  return out;
}

}  // namespace

// An extra is on until the preference says otherwise.
bool has_extra(std::string_view name) {
  return db::preferences().flag("extra_" + std::string(name), true);
}

// An unknown id does nothing. For prompts and retry a second run shuts the palette again, as
// toggle_palette does.
void run_extra(std::string_view id, TarvApp& app, Window& window, Cx& cx) {
  if (id == "find") open_find(app, window, cx);
  if (id == "prompts") toggle_palette(app, Mode::prompts, window, cx);
  if (id == "retry") toggle_palette(app, Mode::models, window, cx);
  if (id == "export") app.export_task(cx);
}

std::vector<PaletteEntry> palette_entries(const TarvApp& app) {
  if (!app.palette.mode) return {};
  const std::string query = typed(app);
  Entries out = app.palette.mode == Mode::commands  ? commands(app, !query.empty())
                : app.palette.mode == Mode::prompts ? saved_prompts()
                                                    : other_models(app);
  if (!query.empty()) out = best(std::move(out), query);
  // Cut after ranking, so the best matches are the ones that stay. The row for saving comes later
  // and may make it 61.
  if (out.size() > most_entries) out.resize(most_entries);
  const std::string draft(ui::trim_white_space(app.composer.input.read().content()));
  // Not during a search, where the row would stand above the matches and be what enter runs. The
  // trimmed draft must differ from each saved prompt, so one already saved isn't offered again.
  if (app.palette.mode == Mode::prompts && query.empty() && !draft.empty()) {
    const std::vector<std::string> saved = db::pref_list("saved_prompts");
    if (std::ranges::find(saved, draft) == saved.end())
      out.insert(out.begin(),
                 {tr("Save the message you're writing"), "", "plus", calls(&TarvApp::save_prompt)});
  }
  return out;
}

void toggle_palette(TarvApp& app, Mode mode, Window& window, Cx& cx) {
  cx.notify();
  // The same mode again shuts the palette; another mode falls through and replaces the one that is
  // open.
  if (app.palette.mode == mode) {
    app.palette.mode = std::nullopt;
    app.window.refocus_composer = true;
    return;
  }
  // Tested after the closing branch, so open media prevents opening but not closing.
  if (app.window.media) return;
  app.window.open_menu = std::nullopt;
  // When an entry opens this mode, closing the palette has just set the flag; left so, the
  // composer would take the keyboard from the input.
  app.window.refocus_composer = false;
  app.palette.mode = mode;
  // Selection, scroll place and text belong to the former list and would point to the wrong rows
  // in the new one.
  app.palette.selected = 0;
  app.palette.scroll = {};
  TarvApp::clear_input(app.palette.input, cx);
  window.focus(app.palette.input.read().focus_handle());
}

void open_find(TarvApp& app, Window& window, Cx& cx) {
  const app::TaskState* task = app.work.active_thread();
  if (!task || (task->items.empty() && task->permissions.empty()) || app.window.has_page()) return;
  // The palette gives way without asking for the composer's focus, because the find input takes
  // the keyboard next.
  app.palette.mode = std::nullopt;
  app.window.refocus_composer = false;
  app.find.open = true;
  window.focus(app.find.input.read().focus_handle());
  cx.notify();
}

}  // namespace tarv::views
