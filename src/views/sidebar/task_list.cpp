/*
 * Turns the app's projects into one column of rows: a project, its tasks, the forks of a task, and
 * at the end a row that switches between the open and the archived tasks. task_list goes through
 * the projects, add_project decides what shows, and the row functions draw it and attach the
 * handlers. The handlers change `app.sidebar`, `app.window` or `app.work`, and the next build
 * reads the result from there, so the elements hold no state of their own. A search overrides
 * folding: it opens what it finds and drops projects without a match.
 */
#include "src/views/sidebar/task_list.h"

#include "engine/base/text/text.h"
#include "src/store/db.h"
#include "src/tasks/titles.h"
#include "src/text/i18n.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

constexpr std::size_t few_tasks = 5;  // of a project, until the user asks for more

// While the window has a page no row is selected, even though `open_session` may still name a
// task.
bool is_open(const TarvApp& app, const std::string& id) {
  return !app.window.has_page() && app.work.open_session == id;
}

// `work.tasks` need not hold a listed task; a missing one counts as not running.
bool is_running(const TarvApp& app, const std::string& id) {
  const auto task = app.work.tasks.find(id);
  return task != app.work.tasks.end() && task->second.running;
}

Element spinner(const std::string& id, float size, Cx& cx) {
  return spinning("sp-" + id, icon("loading", size, theme_of(cx).text_4));
}

// A selected row keeps its fill at all times and gets no hover style here; the others light up
// only under the pointer.
Element row(const std::string& id, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out(id);
  out.row().fixed().align(Align::center).gap(8).corner_radius(9).cursor(Cursor::pointer);
  selected ? out.fill(theme.overlay_2) : out.hover_style({.fill = theme.overlay_1});
  return out;
}

// The tooltip's lambda runs after this function has returned, so it copies the text. The app is
// kept by reference and must outlive the element.
Element title(const std::string& text, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box()
      .fill_rest()
      .one_line()
      .color(selected ? theme.text : theme.text_2)
      .tooltip([text, &app = cx.app()] { return tooltip(text, app).max_width(360); })
      .child(text);
}

Element action(const std::string& id, const char* name, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .size(22)
      .fixed()
      .center()
      .corner_radius(6)
      .hover_style({.fill = theme.overlay_2})
      .child(icon(name, 14.5F, theme.text_4));
}

// Fork is left out for an archived task, as in task_menu. The archive button stays in both cases,
// because the same call also takes a task back out.
void add_actions(Element& row, const TarvApp& app, const std::string& id, Cx& cx) {
  Box actions;
  actions.row().fixed().align(Align::center);
  if (!app.work.archived.contains(id)) {
    actions.child(action("tf-" + id, "fork", cx).on_click(own_click(cx, [id](TarvApp& app, Cx& cx) {
      app.fork_task(id, cx);
    })));
  }
  actions.child(action("ta-" + id, "archive", cx).on_click(own_click(cx, [id](TarvApp& app, Cx& cx) {
    app.toggle_archived(id, cx);
  })));
  row.child(actions.child(delete_button(app, id, cx)));
}

// At work, news, or how long ago.
Element state_mark(const TarvApp& app, const ThreadEntry& task, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const auto loaded = app.work.tasks.find(task.id);
  const bool asks = loaded != app.work.tasks.end() && !loaded->second.permissions.empty();
  const bool news = app.work.unseen.contains(task.id);
  // The spinner gives way to the dot only when a running task both waits for a permission and is
  // unseen. Running with a permission open but already seen still spins; not running and unseen
  // gives the dot; neither gives the time.
  if (is_running(app, task.id) && !(asks && news)) return spinner(task.id, 13, cx);
  if (news) return Box("news-" + task.id).size(7).fixed().margin_right(4).pill().fill(theme.text);
  return Box()
      .fixed()
      .font_size(11.5F)
      .color(theme.text_5)
      .child(Text(threads::relative_time(task.updated)).no_wrap());
}

Element forks_toggle(const ThreadEntry& task, bool open, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box("ts-" + task.id)
      .row()
      .height(20)
      .fixed()
      .padding_x(4)
      .gap(3)
      .align(Align::center)
      .corner_radius(6)
      .font_size(11.5F)
      .color(theme.text_5)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .on_click(own_click(cx,
                          [id = task.id](TarvApp& app, Cx&) {
                            // The set holds the folded tasks, so forks are open by default. erase
                            // returns 1 if the task was folded, which unfolds it and ends there; 0
                            // leads to the insert, which folds it.
                            if (!app.sidebar.folded_forks.erase(id)) app.sidebar.folded_forks.insert(id);
                          }))
      .child(icon(open ? "chevron-down" : "chevron-right", 9, theme.text_5))
      .child(std::to_string(task.children.size()));
}

Element task_row(const TarvApp& app, const ThreadEntry& task, bool forks_open, Cx& cx) {
  const std::string& id = task.id;
  const Theme& theme = theme_of(cx);
  const bool selected = is_open(app, id);
  Element out = row("t-" + id, selected, cx).height(30).padding({0, 10, 0, 35}).font_size(13);
  // The entry is copied into the handler, which runs later, when the reference `task` may no
  // longer hold.
  out.on_click(cx.listener([task](TarvApp& app, Cx& cx) { app.open_thread(task, cx); }));
  // A right press only stores the key and the pointer's position. The menu itself is built at the
  // end of this function, once the key matches, and placed() reads the anchor.
  out.on_press(cx.listener([id](TarvApp& app, MouseEvent& event, Window&, Cx& cx) {
    event.stop_propagation();
    app.window.open_menu = task_menu_key + id;
    app.window.menu_anchor = event.position;
    cx.notify();
  }),
               MouseButton::right);
  out.on_hover([id, weak = cx.weak(), &application = cx.app()](bool inside, Window&) {
    weak.update(application, [&](TarvApp& app, Cx& cx) {
      // Leaving counts only while this row is still the hovered one. If the pointer went from A to
      // B and B reported first, A's `inside` is false and so is `hovered == A`: they are equal,
      // and B stays hovered. It also spares a notify when nothing changes.
      if (inside == (app.sidebar.hovered == id)) return;
      app.sidebar.hovered = inside ? std::optional(id) : std::nullopt;
      cx.notify();
    });
  });
  if (app.work.pinned.contains(id) && !app.work.archived.contains(id))
    out.child(icon("pin", 11.5F, selected ? theme.text_2 : theme.text_5));
  out.child(title(task.title, selected, cx));
  // The toggle stays where it is when the actions come in.
  if (app.sidebar.hovered == id) add_actions(out, app, id, cx);
  if (!task.children.empty()) out.child(forks_toggle(task, forks_open, cx));
  out.child(state_mark(app, task, cx));
  const auto& menu = app.window.open_menu;
  // Both keys keep the menu up: the second replaces the first once Delete was pressed, and
  // task_menu tells by it that it has to ask.
  if (menu == task_menu_key + id || menu == menu_delete_key + id) out.child(task_menu(app, id, cx));
  return out;
}

Element fork_row(const TarvApp& app, const ThreadEntry& fork, Cx& cx) {
  const bool selected = is_open(app, fork.id);
  // Agent "explore" with title "Find tests" gives "explore · Find tests". If the two differ only
  // in case the agent stands alone, and without an agent the title does.
  std::string label = fork.agent.value_or("");
  if (label.empty()) {
    label = fork.title;
  } else if (!text::equalsIgnoreCase(label, fork.title)) {
    label += " · " + fork.title;
  }
  Element out = row("st-" + fork.id, selected, cx).height(26).padding({0, 10, 0, 35}).font_size(12);
  out.on_click(cx.listener([fork](TarvApp& app, Cx& cx) { app.open_thread(fork, cx); }));
  out.child(Box().fixed().color(theme_of(cx).text_5).child("↳")).child(title(label, selected, cx));
  if (is_running(app, fork.id)) out.child(spinner(fork.id, 11.5F, cx));
  return out;
}

// Hidden until the pointer is over the hover group "proj-" + path. project_row gives its row the
// same name; if the two differ, the button never appears.
Element project_button(const std::string& name, const char* icon_name, const std::string& path, Cx& cx) {
  return icon_button(name + path, icon_name, 15.5F, cx)
      .size(22)
      .corner_radius(7)
      .hidden()
      .group_hover_style("proj-" + path, {.hidden = false});
}

Element project_row(const TarvApp& app, const ProjectGroup& project, bool open, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string& path = project.path;
  const db::Project style = db::project_style(path);
  const std::string menu = project_menu_key + path;
  Element out = row("p-" + path, false, cx).height(30).margin_top(6).padding_x(8).gap(9).font_size(13);
  out.hover_group("proj-" + path).color(theme.text_2);
  out.on_click(cx.listener([path](TarvApp& app, Cx& cx) { app.toggle_project_folded(path, cx); }));
  out.on_press(cx.listener([menu](TarvApp& app, MouseEvent& event, Window&, Cx& cx) {
    event.stop_propagation();
    app.window.open_menu = menu;
    app.window.menu_anchor = event.position;
    cx.notify();
  }),
               MouseButton::right);
  // A saved icon wins over the folder pair, so such a project does not show by its icon whether it
  // is open. Color 0 means that none was chosen.
  out.child(icon(style.icon.value_or(open ? "folder-open" : "folder"), 18,
                 style.color ? rgb(style.color) : theme.text_4));
  out.child(Box().fill_rest().one_line().child(project.name));
  // Clearing the anchor makes placed() put the menu below the button and not where an earlier
  // right press was. A second click on the button closes the menu.
  Element more = project_button("ps-", "more", path, cx).on_click(own_click(cx, [menu](TarvApp& app, Cx&) {
    app.window.menu_anchor = std::nullopt;
    app.window.open_menu = app.window.open_menu == menu ? std::nullopt : std::optional(menu);
  }));
  Box place;
  place.fixed().child(more);
  if (app.window.open_menu == menu) place.child(project_menu(app, project, cx));
  return out.child(place).child(
      project_button("pn-", "plus", path, cx).on_click(own_click(cx, [path](TarvApp& app, Cx& cx) {
        app.open_folder(path, cx);
      })));
}

Element quiet_row(const std::string& id, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return row(id, false, cx)
      .height(28)
      .font_size(12.5F)
      .color(theme.text_5)
      .hover_style({.fill = theme.overlay_1, .color = theme.text_2});
}

void add_project(Element& list, const TarvApp& app, const ProjectGroup& project, Cx& cx) {
  const bool searching = is_searching(app);
  const std::vector<const ThreadEntry*> tasks = listed_tasks(app, project);
  if (searching && tasks.empty()) return;
  // `folded_projects` is asked with the normalized path, `full_projects` below with the path as
  // the group has it. Insertions must use the same form as the lookup, or they have no effect.
  const bool open = searching || !app.sidebar.folded_projects.contains(project::normalize_path(project.path));
  list.child(project_row(app, project, open, cx));
  if (!open) return;
  const bool all = searching || app.sidebar.full_projects.contains(project.path);
  // With 8 tasks 5 show, and "Show more" follows; with 3 the count is 3, equal to the size, and
  // the function returns before that row.
  const std::size_t count = all ? tasks.size() : std::min(few_tasks, tasks.size());
  for (std::size_t i = 0; i < count; i++) {
    const ThreadEntry& task = *tasks[i];
    const bool forks_open = searching || !app.sidebar.folded_forks.contains(task.id);
    list.child(task_row(app, task, forks_open, cx));
    if (!forks_open) continue;
    for (const ThreadEntry& fork : task.children) list.child(fork_row(app, fork, cx));
  }
  if (count == tasks.size()) return;
  const auto show_all = [path = project.path](TarvApp& app) { app.sidebar.full_projects.insert(path); };
  list.child(quiet_row("more-" + project.path, cx)
                 .padding({0, 10, 0, 35})
                 .on_click(cx.listener(show_all))
                 .child(tr("Show more")));
}

}  // namespace

Element task_list(const TarvApp& app, Cx& cx) {
  Box list;
  list.fixed().padding({0, 8, 30, 8});
  for (const ProjectGroup& project : app.work.projects) add_project(list, app, project, cx);
  const std::size_t archived = app.work.archived.size();
  const bool back = app.sidebar.show_archived;
  // The row stays in the archive view even when the last archived task is gone, as it is the way
  // back. A search hides it.
  if (is_searching(app) || (archived == 0 && !back)) return list;
  const auto toggle = [](TarvApp& app) { app.sidebar.show_archived = !app.sidebar.show_archived; };
  return list.child(quiet_row("show-archived", cx)
                        .margin_top(10)
                        .padding_x(8)
                        .gap(9)
                        .on_click(cx.listener(toggle))
                        .child(icon("archive", 16.5F, theme_of(cx).text_5))
                        .child(back ? tr("Back to tasks")
                                    : i18n::tr_args("Archived ({n})", {{"n", std::to_string(archived)}})));
}

}  // namespace tarv::views
