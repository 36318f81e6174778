/*
 * Builds the window's left column and holds the rules for when it shows. Normally it stacks a
 * header, the entries for a new task and the search, the projects with their tasks, and a footer;
 * while the settings are open, their navigation takes the place of all but the header. Everything
 * is drawn from the app's state, and the listeners change that state and ask for a redraw. Whether
 * the column shows depends on the narrow window and the right panel as well as on its own flag, so
 * other code should ask sidebar_shows() and not read the flag.
 */
#include "src/views/sidebar/sidebar.h"

#include "src/text/i18n.h"
#include "src/views/settings/settings.h"
#include "src/views/sidebar/task_list.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// Gives all entries of the column the same colour; the caller adds the click.
Element entry(const char* id, const char* icon_name, const std::string& label, Cx& cx) {
  return menu_entry(id, icon_name, label, theme_of(cx).text_2, cx);
}

// The empty box in the middle takes the spare width and pushes the buttons to the right edge.
Element header(const TarvApp& app, Cx& cx) {
  return window_drag_region("sidebar-title")
      .height(52)
      .fixed()
      .padding_x(10)
      .child(Box().margin_left(6).child(icon("mark", 18, theme_of(cx).text)))
      .child(Box().fill_rest())
      .child(history_buttons(app, cx))
      .child(icon_button("collapse", "sidebar", 18, cx).on_click(cx.listener(toggle_sidebar)));
}

// The text is cleared as well as hidden, so the next search starts empty. The focus is sent to the
// composer because the input that had it is no longer drawn.
void close_search(TarvApp& app, Cx& cx) {
  app.sidebar.search_open = false;
  app.sidebar.search.update(cx, [](TextInput& input, const TextInput::Cx& cx) { input.set_text("", cx); });
  app.window.refocus_composer = true;
  cx.notify();
}

// Escape and the small button both end in close_search(), so they leave the same state behind.
Element search_box(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box("search-box")
      .row()
      .height(30)
      .fixed()
      .padding({0, 5, 0, 8})
      .gap(9)
      .align(Align::center)
      .corner_radius(9)
      .fill(theme.surface_4)
      .font_size(13)
      .on_escape(cx.listener(close_search))
      .child(icon("search", 16.5F, theme.text_5))
      .child(Box().fill_rest().child(ChildView(app.sidebar.search)))
      .child(
          icon_button("search-close", "close", 12, cx).size(20).pill().on_click(cx.listener(close_search)));
}

Element add_project_button(const TarvApp& app, Cx& cx) {
  // One field names the menu that is open, so no two can be open together. The name here must be
  // the one given to toggle_menu() below.
  const bool open = app.window.open_menu == "addproj";
  // Refers to the context of this draw, so the menu has to be built during it and must not be kept
  // for later.
  const auto menu = [&cx] {
    return popover("addproj-pop", cx)
        .width(200)
        .child(entry("ap-open", "folder", tr("Open folder"), cx).on_click(cx.listener(&TarvApp::pick_folder)))
        .child(entry("ap-new", "folder-add", tr("New project"), cx)
                   .on_click(cx.listener(&TarvApp::new_project)));
  };
  return dropdown({.id = "addproj",
                   .button = icon_button("addproj", "folder-add", 16.5F, cx).size(24).corner_radius(7),
                   .open = open,
                   .menu = menu,
                   .toggle = toggle_menu("addproj", cx),
                   .right = true});
}

Element projects_header(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The chevron stays hidden until the pointer is over the group "proj-hdr", which is the whole
  // title and not just the icon.
  const char* chevron = app.sidebar.projects_folded ? "chevron-right" : "chevron-down";
  return Box()
      .row()
      .fixed()
      .align(Align::center)
      .padding({16, 10, 2, 16})
      .child(
          Box("toggle-projects")
              .row()
              .fill_rest()
              .align(Align::center)
              .gap(5)
              .cursor(Cursor::pointer)
              .hover_group("proj-hdr")
              .font_size(12)
              .color(theme.text_5)
              .hover_style({.color = theme.text_2})
              .on_click(cx.listener([](TarvApp& app, Cx& cx) {
                // Only the flag changes here; sidebar() leaves out the task list while it is set.
                app.sidebar.projects_folded = !app.sidebar.projects_folded;
                cx.notify();
              }))
              .child(tr("Projects"))
              .child(
                  icon(chevron, 10, theme.text_5).hidden().group_hover_style("proj-hdr", {.hidden = false})))
      .child(add_project_button(app, cx));
}

Element footer(const TarvApp& app, Cx& cx) {
  Box out;
  out.fixed().padding({6, 8, 8, 8}).gap(2);
  const app::UpdateState& update = app.window.update;
  // The entry shows in this one state of the update only; version 9.1.0 gives "Update to 9.1.0".
  if (update.kind == app::UpdateState::Kind::available) {
    const std::string label = i18n::tr_args("Update to {version}", {{"version", update.info.version}});
    out.child(entry("update", "download", label, cx).on_click(cx.listener([](TarvApp& app, Cx& cx) {
      app.open_settings(app::SettingsPage::about, cx);
    })));
  }
  return out.child(
      entry("settings", "settings", tr("Settings"), cx).on_click(cx.listener([](TarvApp& app, Cx& cx) {
        // Opens the page that the settings state still holds, so the user returns to the one seen
        // last.
        app.open_settings(app.settings.page, cx);
      })));
}

}  // namespace

// The order matters. Pages close first, because open settings would take the place of the search
// and also count in sidebar_shows(). The sidebar is toggled only if it is hidden, since a toggle
// would otherwise hide it. The search is marked open before its input gets the focus.
void search_tasks(TarvApp& app, Window& window, Cx& cx) {
  app.window.close_pages();
  if (!sidebar_shows(app)) toggle_sidebar(app, cx);
  app.sidebar.search_open = true;
  window.focus(app.sidebar.search.read().focus_handle());
  cx.notify();
}

// In a narrow window an open panel takes the sidebar's place, except while the settings are open,
// as their navigation is in the sidebar. Shown, narrow and panel open gives false; with the
// settings open as well it gives true.
bool sidebar_shows(const TarvApp& app) {
  return app.sidebar.shown && (!app.window.narrow || !app.panel.open || app.window.settings_open);
}

void toggle_sidebar(TarvApp& app, Cx& cx) {
  // Starts from what is visible, not from the flag. In a narrow window with the panel open the
  // flag may already be true, and flipping it would hide a sidebar that nobody sees.
  const bool opens = !sidebar_shows(app);
  app.sidebar.shown = opens;
  // If it still doesn't show, the panel must be open in a narrow window, so toggling the panel
  // closes it and makes room.
  if (opens && !sidebar_shows(app)) app.toggle_right_panel(cx);
  cx.notify();
}

Element history_buttons(const TarvApp& app, Cx& cx) {
  const bool can_leave = app.window.has_page();
  // An open page can be left even when the history is empty, so going back is possible then, too.
  const bool back = can_leave || !app.window.back.empty();
  // A button without a target is only dimmed. It keeps its listener, so go_back() and go_forward()
  // can be called with nothing to go to.
  return Box()
      .row()
      .fixed()
      .margin_right(2)
      .child(icon_button("nav-back", "arrow-left", 18, cx)
                 .opacity(back ? 1 : 0.35F)
                 .on_click(cx.listener(&TarvApp::go_back)))
      .child(icon_button("nav-fwd", "arrow-right", 18, cx)
                 .opacity(app.window.forward.empty() ? 0.35F : 1)
                 .on_click(cx.listener(&TarvApp::go_forward)));
}

Element sidebar(TarvApp& app, Cx& cx) {
  if (app.window.settings_open)
    return Box("sidebar")
        .width(sidebar_width)
        .fixed()
        .fill(theme_of(cx).sidebar)
        .child(header(app, cx))
        .child(settings_navigation(app, cx));
  Box entries;
  entries.fixed().gap(2).padding_x(8);
  entries.child(entry("new", "compose", tr("New task"), cx).on_click(cx.listener(&TarvApp::new_task)));
  // Takes the longer form of listener because search_tasks() needs the window to set the focus.
  const auto open =
      cx.listener([](TarvApp& app, MouseEvent&, Window& window, Cx& cx) { search_tasks(app, window, cx); });
  entries.child(app.sidebar.search_open ? search_box(app, cx)
                                        : entry("search", "search", tr("Search"), cx).on_click(open));
  Box threads("threads");
  // The scroll handle is part of the app's state, which keeps the position when the list is built
  // again.
  threads.fill_rest().scroll_y().scroll_handle(app.sidebar.scroll);
  if (!app.sidebar.projects_folded) threads.child(task_list(app, cx));
  return Box("sidebar")
      .width(sidebar_width)
      .fixed()
      .fill(theme_of(cx).sidebar)
      .child(header(app, cx))
      .child(entries)
      .child(projects_header(app, cx))
      .child(threads)
      .child(footer(app, cx));
}

}  // namespace tarv::views
