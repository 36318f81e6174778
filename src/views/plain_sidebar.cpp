/*
 * Builds the side column: a title strip that drags the window, two commands, and a scrolling list
 * of projects with their first few threads. The commands call TarvApp directly, while a thread row
 * carries an id and looks the thread up when clicked.
 */
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/main_window.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

constexpr std::size_t shown_tasks = 5;  // of a project

Element task_row(const TarvApp& app, const ThreadEntry& thread, Cx& cx) {
  // Compared by id, so at most the rows of the open session are marked.
  const bool is_open = app.work.open_session == thread.id;
  return menu_item("task-" + thread.id, thread.title, is_open, cx)
      .on_click(cx.listener([id = thread.id](TarvApp& app, Cx& cx) {
        // The list may have changed since the row was drawn. If the id is no longer listed, the
        // click does nothing.
        if (const ThreadEntry* entry = app.work.listed(id)) app.open_thread(*entry, cx);
      }));
}

}  // namespace

Element plain_sidebar(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("sidebar");
  out.width(248).fixed().fill(theme.sidebar).padding(10).gap(1);
  out.child(window_drag_region("sidebar-title")
                .height(36)
                .padding_x(8)
                .gap(8)
                .child(icon("mark", 16, theme.text))
                .child(Box().font_weight(700).font_size(15).child("Tarv")));
  out.child(menu_item("new-task", tr("New task"), false, cx).on_click(cx.listener(&TarvApp::new_task)));
  out.child(
      menu_item("open-folder", tr("Open folder"), false, cx).on_click(cx.listener(&TarvApp::pick_folder)));
  Box list("projects");
  list.fill_rest().scroll_y().scroll_handle(app.sidebar.scroll);
  for (const ProjectGroup& project : app.work.projects) {
    list.child(section_caption(project.name, cx).fixed());
    // A project with 3 threads shows 3 and one with 12 shows the first 5. The minimum also keeps
    // the index below within the list.
    const std::size_t count = std::min(shown_tasks, project.threads.size());
    for (std::size_t i = 0; i < count; i++) list.child(task_row(app, project.threads[i], cx).fixed());
  }
  return out.child(list);
}

}  // namespace tarv::views
