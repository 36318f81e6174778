/*
 * Builds the strip above the chat from the app's state, and apart from it the three buttons that
 * control the window. title_bar adds its children from left to right: the sidebar's buttons if the
 * sidebar is away, the open task or an empty filler, the shortcuts to the panel's tabs, and the
 * panel's toggle. Both the task and the filler take the free width, which keeps what follows at
 * the right edge. The window buttons lie over that edge, so the bar leaves them room when it is
 * the last column.
 */
#include "src/views/title_bar.h"

#include "src/tasks/titles.h"
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/overlays/overlays.h"
#include "src/views/panel/panel.h"
#include "src/views/sidebar/sidebar.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

// `name` is both the element's id and its icon, and it also decides on the red hover color. The
// action is a member pointer, called on the platform window that the click comes with.
Element window_button(const char* name, void (PlatformWindow::*action)(), Cx& cx) {
  const Theme& theme = theme_of(cx);
  // Compared as a string_view, because `==` on two char pointers would compare addresses.
  const bool closes = std::string_view(name) == "win-close";
  return Box(name)
      .width(38)
      .height(26)
      .fixed()
      .center()
      .corner_radius(6)
      .cursor(Cursor::pointer)
      .hover_style({.fill = closes ? rgb(0xc4261c) : theme.overlay_1})
      .on_click([action](MouseEvent&, Window& window) { (window.platform().*action)(); })
      .child(icon(name, 10, theme.text_2));
}

// A missing title goes through the same placeholder test as an empty one.
std::string title_of(const app::TaskState& task) {
  const std::string title = task.title.value_or("");
  return threads::is_placeholder_title(title) ? tr("New task") : title;
}

Element open_task(const TarvApp& app, const app::TaskState& task, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string title = title_of(task);
  Box out;
  out.row().fill_rest().clip().align(Align::center).gap(1).padding_x(8).font_size(14);
  if (task.running) out.child(spinning("hdr-run-spin", icon("loading", 13, theme.accent_2)));
  out.child(Box("hdr-project")
                .fixed()
                .max_width(200)
                .padding({3, 6, 3, 6})
                .corner_radius(7)
                .cursor(Cursor::pointer)
                .one_line()
                .color(theme.text_4)
                .hover_style({.fill = theme.overlay_1, .color = theme.text})
                .on_click(cx.listener(
                    [folder = app.work.cwd](TarvApp& app, Cx& cx) { app.open_folder(folder, cx); }))
                .child(project::project_display_name(app.work.cwd)));
  out.child(Box().fixed().color(theme.text_5).child("/"));
  out.child(Box("hdr-title").fill_rest().padding({0, 0, 0, 6}).one_line().font_weight(500).child(title));
  // The title is part of the id, so another title counts as another element for the entrance.
  return entrance("hdr-" + title, out, 4);
}

// Opens one of the panel's tabs.
Element tab_button(const char* id, const char* icon_name, app::PanelTab::Kind tab, const TarvApp& app,
                   Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The kind alone is not enough: `panel.tab` has a value while the panel is closed too.
  const bool shows = app.panel.open && app.panel.tab.kind == tab;
  return Box(id)
      .row()
      .height(28)
      .fixed()
      .padding_x(8)
      .gap(6)
      .align(Align::center)
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .color(shows ? theme.text : theme.text_4)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .on_click(cx.listener([tab](TarvApp& app, Cx& cx) { app.open_right_panel_tab({tab}, cx); }))
      .child(icon(icon_name, 15.5F, theme.text_4));
}

Element changes_button(const ChangeCounts& changes, const TarvApp& app, Cx& cx) {
  Element out = tab_button("tb-changes", "file-edit", app::PanelTab::Kind::review, app, cx);
  out.child(std::to_string(changes.files));
  // Files can have changed without counted lines; then the number of files stands alone.
  if (changes.added + changes.removed > 0)
    out.child(line_counts(changes.added, changes.removed, theme_of(cx)).font_size(11.5F));
  return out;
}

}  // namespace

Element title_bar(TarvApp& app, Cx& cx) {
  Element out = window_drag_region("title-bar").height(52).fixed().padding_x(12).gap(2);
  if (!sidebar_shows(app)) {
    out.child(icon_button("expand", "sidebar", 18, cx).on_click(cx.listener(toggle_sidebar)))
        .child(icon_button("new2", "compose", 18, cx).on_click(cx.listener(&TarvApp::new_task)))
        .child(history_buttons(app, cx));
  }
  const app::TaskState* task = app.work.active_thread();
  // A task without items or permission requests is treated like no task at all: no title, no fork
  // button.
  if (task && (!task->items.empty() || !task->permissions.empty())) {
    out.child(open_task(app, *task, cx));
    out.child(
        icon_button("tb-fork", "fork", 16.5F, cx).on_click(cx.listener([id = task->id](TarvApp& app, Cx& cx) {
          app.fork_task(id, cx);
        })));
    if (auto more = extras_menu(app, cx)) out.child(*more);
  } else {
    out.child(Box().fill_rest());
  }
  // In a narrow window the panel's own tabs must do.
  if (!app.window.has_page() && !(app.window.narrow && app.panel.open)) {
    // The browser button needs a page to preview, and in a narrow window it shows its icon without
    // the label.
    if (!preview_page(app).empty()) {
      Element browser = tab_button("tb-preview", "globe", app::PanelTab::Kind::browser, app, cx);
      if (!app.window.narrow) browser.child(tr("Browser"));
      out.child(browser);
    }
    if (const ChangeCounts changes = count_changes(app); changes.files > 0)
      out.child(changes_button(changes, app, cx));
  }
  if (!app.window.settings_open)
    out.child(icon_button("tb-panel", "panel", 19, cx).on_click(cx.listener(&TarvApp::toggle_right_panel)));
  // With the panel closed, or with the settings open, this bar reaches the window's corner and
  // keeps the right side free; the 12 on the left is the padding set above.
  if (!app.panel.open || app.window.settings_open) out.padding({0, window_buttons_width, 0, 12});
  return out;
}

// Set 13 from the top and 12 from the right. Three buttons of 38 and two gaps of 2 make 118, with
// the 12 it is 130, which fits into `window_buttons_width`. Wider buttons need a larger value
// there.
Element window_buttons(Cx& cx) {
  return Box()
      .row()
      .absolute()
      .inset(13, 12, {}, {})
      .gap(2)
      .child(window_button("win-min", &PlatformWindow::minimize, cx))
      .child(window_button("win-max", &PlatformWindow::zoom, cx))
      .child(window_button("win-close", &PlatformWindow::close, cx));
}

}  // namespace tarv::views
