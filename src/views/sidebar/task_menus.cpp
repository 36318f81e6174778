// The menus of the sidebar's projects and tasks.
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/views/sidebar/task_list.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// These names are both what icon() draws and what is saved for the project.
constexpr std::array project_icons{"folder", "terminal", "cube", "globe", "code",   "sliders",
                                   "file",   "laptop",   "chat", "book",  "puzzle", "user"};
// 0 stands for no color of its own: the dot, like the icon in project_row, then takes the theme's
// color.
constexpr std::array<std::uint32_t, 7> project_colors{0,        0xe8e8e8, 0xf9452c, 0xf2a93b,
                                                      0x5aa9e6, 0xb38cf0, 0xf07ab8};

// Clears the three together. A path left in `renaming` would bring the rename field back the next
// time that project's menu opens.
void close_menu(TarvApp& app) {
  app.window.open_menu = std::nullopt;
  app.window.menu_anchor = std::nullopt;
  app.sidebar.renaming = std::nullopt;
}

// At the pointer, or below the button that the menu belongs to.
Element placed(const TarvApp& app, const std::string& id, Element menu, Cx& cx) {
  // The menu is a child of the row it belongs to. Without this a press inside it would go on to
  // the handlers of what lies around it.
  menu.on_press([](MouseEvent& event, Window&) { event.stop_propagation(); });
  menu.on_press_outside(cx.listener(close_menu)).on_escape(cx.listener(close_menu));
  // A box without size, just under its parent, serves as the place to hang the menu from when
  // `menu_anchor` is empty.
  Box place;
  place.absolute().size(0).bottom(-4).left(0);
  return place.child(
      Anchored(Corner::top_left, entrance(id + "-pop", std::move(menu), -4), app.window.menu_anchor));
}

Element icon_choices(const std::string& path, const std::string& chosen, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.row().wrap().gap(2);
  for (std::size_t i = 0; i < project_icons.size(); i++) {
    // The handler keeps this bare pointer. That holds because it points to a string literal, which
    // lives as long as the program.
    const char* name = project_icons[i];
    const bool is_chosen = chosen == name;
    out.child(Box(Id("pi", i))
                  .size(30)
                  .center()
                  .corner_radius(8)
                  .cursor(Cursor::pointer)
                  .fill(is_chosen ? theme.overlay_2 : Color())
                  .hover_style({.fill = theme.overlay_1})
                  .on_click(own_click(cx,
                                      [path, name](TarvApp& app, Cx&) {
                                        // Only the icon is given here and the color goes as
                                        // nullopt; color_choices does the reverse. An error ends
                                        // up in the window's notice.
                                        const auto saved = db::set_project_style(path, name, std::nullopt);
                                        if (!saved) app.window.notice = saved.error();
                                      }))
                  .child(icon(name, 18, is_chosen ? theme.text : theme.text_4)));
  }
  return out;
}

Element color_choices(const std::string& path, std::uint32_t chosen, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out;
  out.row().gap(6).padding({6, 6, 8, 6});
  for (std::size_t i = 0; i < project_colors.size(); i++) {
    const std::uint32_t color = project_colors[i];
    // The outer circle of 18 with a padding of 3 leaves 12 for the dot inside, so the chosen color
    // shows a ring 3 wide.
    out.child(Box(Id("pc", i))
                  .size(18)
                  .padding(3)
                  .pill()
                  .cursor(Cursor::pointer)
                  .fill(chosen == color ? theme.overlay_3 : Color())
                  .on_click(own_click(cx,
                                      [path, color](TarvApp& app, Cx&) {
                                        const auto saved = db::set_project_style(path, std::nullopt, color);
                                        if (!saved) app.window.notice = saved.error();
                                      }))
                  .child(Box().size(12).pill().fill(color ? rgb(color) : theme.text_4)));
  }
  return out;
}

// Save hands over neither path nor text: both stand in `app.sidebar`, where start_renaming has put
// them.
Element rename_row(const TarvApp& app, Cx& cx) {
  return Box("rename-project")
      .gap(6)
      .padding({0, 0, 8, 0})
      .child(text_field(app.sidebar.rename_input, cx))
      .child(button("pm-rename-save", tr("Save"), true, cx).on_click(cx.listener(&TarvApp::rename_project)));
}

// Marks the project first, then fills the field with its present name and focuses it. The field
// becomes visible when project_menu is built again and finds its path in `renaming`, hence the
// notify.
void start_renaming(TarvApp& app, const ProjectGroup& project, Window& window, Cx& cx) {
  app.sidebar.renaming = project.path;
  app.sidebar.rename_input.update(
      cx, [&](TextInput& input, const TextInput::Cx& cx) { input.set_text(project.name, cx); });
  window.focus(app.sidebar.rename_input.read().focus_handle());
  cx.notify();
}

}  // namespace

Element project_menu(const TarvApp& app, const ProjectGroup& project, Cx& cx) {
  const Color color = theme_of(cx).text_2;
  const std::string& path = project.path;
  const db::Project style = db::project_style(path);
  Element menu = popover("style-menu", cx).width(210).padding(8);
  if (app.sidebar.renaming == path) menu.child(rename_row(app, cx));
  menu.child(icon_choices(path, style.icon.value_or("folder"), cx));
  menu.child(color_choices(path, style.color, cx));
  // Focusing the field needs the Window, which the own_click handlers here do not take, so this
  // one is a plain listener and stops the event itself. It copies the project for its path and
  // name.
  menu.child(menu_entry("pm-rename", "edit", tr("Rename"), color, cx)
                 .on_click(cx.listener([project](TarvApp& app, MouseEvent& event, Window& window, Cx& cx) {
                   event.stop_propagation();
                   start_renaming(app, project, window, cx);
                 })));
  // The wanted state is fixed when the menu is built, so a click does what its label says. The
  // threads are refreshed after the save, also when that failed.
  menu.child(menu_entry("pm-pin", style.pinned ? "pin-off" : "pin",
                        style.pinned ? tr("Unpin") : tr("Pin to top"), color, cx)
                 .on_click(own_click(cx, [path, pin = !style.pinned](TarvApp& app, Cx& cx) {
                   close_menu(app);
                   const auto saved = db::set_project_pinned(path, pin);
                   if (!saved) app.window.notice = saved.error();
                   app.refresh_threads(cx);
                 })));
  // Left out when the project has nothing to archive.
  if (!app.archivable_tasks(project).empty()) {
    menu.child(menu_entry("pm-archive", "archive", tr("Archive chats"), color, cx)
                   .on_click(own_click(cx, [path](TarvApp& app, Cx& cx) {
                     close_menu(app);
                     app.archive_project(path, cx);
                   })));
  }
  menu.child(menu_entry("pm-hide", "trash", tr("Remove from sidebar"), color, cx)
                 .on_click(own_click(cx, [path](TarvApp& app, Cx& cx) {
                   close_menu(app);
                   app.hide_project(path, cx);
                 })));
  return placed(app, "style-menu", menu, cx);
}

// One menu with two states, told apart by the key in `open_menu`: the usual one, and the one that
// asks before it deletes.
Element task_menu(const TarvApp& app, const std::string& id, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool archived = app.work.archived.contains(id), pinned = app.work.pinned.contains(id);
  const bool asks = app.window.open_menu == menu_delete_key + id;
  Element menu = popover("thread-ctx-menu", cx).width(188);
  // `add` itself captures by reference and is used only within this call. The click handler
  // outlives it and therefore copies the id and the member pointer.
  const auto add = [&](const char* item_id, const char* icon_name, const std::string& label,
                       void (TarvApp::*act)(const std::string&, Cx&)) {
    menu.child(menu_entry(item_id, icon_name, label, theme.text_2, cx)
                   .on_click(own_click(cx, [id, act](TarvApp& app, Cx& cx) {
                     // Closed before the act, so that what the act sets in the window's state is
                     // not cleared afterwards.
                     close_menu(app);
                     (app.*act)(id, cx);
                   })));
  };
  // An archived task can be neither pinned nor forked from here; it has to be unarchived first.
  if (!archived) {
    add("tm-pin", pinned ? "pin-off" : "pin", pinned ? tr("Unpin") : tr("Pin to top"),
        &TarvApp::toggle_pinned);
    add("tm-fork", "fork", tr("Fork"), &TarvApp::fork_task);
  }
  add("tm-archive", "archive", archived ? tr("Unarchive") : tr("Archive"), &TarvApp::toggle_archived);
  if (asks) {
    add("tm-delete", "trash", tr("Delete?"), &TarvApp::delete_task);
  } else {
    // The first click deletes nothing: it swaps the key. task_row accepts that key too and the
    // anchor is untouched, so the menu stays where it is, now with "Delete?" in this entry's
    // place.
    menu.child(menu_entry("tm-delete", "trash", tr("Delete"), theme.text_2, cx)
                   .on_click(own_click(
                       cx, [id](TarvApp& app, Cx&) { app.window.open_menu = menu_delete_key + id; })));
  }
  return placed(app, "thread-ctx-menu", menu, cx);
}

// Asks in place, without a menu, but keeps its question in `open_menu` as well. Opening a menu, or
// asking at another task, therefore takes the question back, and at most one button asks at a
// time.
Element delete_button(const TarvApp& app, const std::string& id, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::string key = delete_key + id;
  const bool asks = app.window.open_menu == key;
  Box out("td-" + id);
  out.row().height(22).fixed().padding_x(asks ? 7 : 4).align(Align::center).corner_radius(6);
  out.hover_style({.fill = theme.danger.with_alpha(asks ? 0.22F : 0.12F)});
  out.on_click(own_click(cx, [id, key](TarvApp& app, Cx& cx) {
    // Looks at the state at the time of the click, not at `asks`, which dates from when the button
    // was built.
    if (app.window.open_menu == key) return app.delete_task(id, cx);
    app.window.open_menu = key;
  }));
  if (!asks) return out.child(icon("trash", 14.5F, theme.text_4));
  return out.fill(theme.danger.with_alpha(0.14F))
      .font_size(11.5F)
      .font_weight(500)
      .color(theme.danger)
      .child(Text(tr("Delete?")).no_wrap());
}

}  // namespace tarv::views
