// Below the composer: the project, which a task that has begun keeps, and the branch that is checked out.
#include "native/folders.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/composer/pickers.h"
#include "src/views/menus.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

// Empty when the system names no home folder. Callers have to treat that as unknown and not as a
// folder.
std::string home_folder() {
  return native::homeFolder().value_or("");
}

// The empty case comes first: with an unknown home folder, an empty path would equal it and be
// shown as "Dynamic".
std::string name_of(const std::string& folder) {
  if (folder.empty()) return tr("Choose a project");
  return folder == home_folder() ? tr("Dynamic") : project::project_display_name(folder);
}

// Lists the home folder first, then the known projects, then the way to open another. Without a
// home folder the first entry is left out.
Element project_menu(const TarvApp& app, Cx& cx) {
  Element menu = popover("menu-project", cx).min_width(240).max_width(340).max_height(300).scroll_y();
  // Marks the entry whose folder is the current one. The click handler copies the folder, since it
  // outlives this function.
  const auto add = [&](const std::string& id, const std::string& label, const std::string& folder) {
    menu.child(menu_item("pm-" + id, label, folder == app.work.cwd, cx)
                   .fixed()
                   .on_click(cx.listener([folder](TarvApp& app, Cx& cx) { app.open_folder(folder, cx); })));
  };
  const std::string home = home_folder();
  if (!home.empty()) add("dynamic", tr("Dynamic (anywhere)"), home);
  for (const ProjectGroup& project : app.work.projects) {
    // The home folder may be among the projects as well, and would otherwise be listed twice.
    if (project.path != home) add(project.path, project.name, project.path);
  }
  return menu.child(menu_item("pm-open", tr("Open folder…"), false, cx)
                        .fixed()
                        .on_click(cx.listener(&TarvApp::pick_folder)));
}

// `current` is worked out at the draw and travels with the handler. Choosing the branch that is
// already checked out closes the menu without a switch.
Element branch_row(const TarvApp& app, const std::string& branch, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool current = branch == app.project.branch;
  const auto choose = [branch, current](TarvApp& app, Cx& cx) {
    app.window.open_menu = std::nullopt;
    app.window.refocus_composer = true;
    // The old error is cleared before the switch begins, so that an error set by the switch itself
    // is not wiped out.
    app.project.branch_error = std::nullopt;
    if (!current) app.switch_branch(branch, cx);
    cx.notify();
  };
  return Box("br-" + branch)
      .row()
      .height(28)
      .fixed()
      .padding_x(9)
      .gap(8)
      .align(Align::center)
      .corner_radius(10)
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .color(current ? theme.text : theme.text_2)
      .fill(current ? theme.overlay_2 : Color())
      .hover_style({.fill = theme.overlay_1})
      .on_click(cx.listener(choose))
      .child(icon("branch", 12, current ? theme.accent_2 : theme.text_4))
      .child(Box().fill_rest().one_line().child(branch));
}

// The button's look follows the text at the time of the draw, while create() reads the text again
// at the click. A name of blanks creates nothing, and any other is passed on just as it was typed,
// with its blanks.
Element new_branch(const TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const bool is_named = !trim_white_space(app.project.branch_input.read().content()).empty();
  const auto create = [](TarvApp& app, Cx& cx) {
    const std::string name = app.project.branch_input.read().content();
    if (!trim_white_space(name).empty()) app.create_branch(name, cx);
  };
  Box out;
  out.fixed().gap(6).padding(8);
  out.child(
      Box().padding_x(4).font_size(11.5F).font_weight(500).color(theme.text_5).child(tr("New tarv/ branch")));
  out.child(
      Box()
          .row()
          .gap(6)
          .align(Align::center)
          .child(text_field(app.project.branch_input, cx).height(30).fill_rest().font_size(12.5F))
          .child(button("branch-create-btn", tr("Create"), is_named, cx).on_click(cx.listener(create))));
  // While the menu is open the error stands here, under the field it belongs to. branch_picker()
  // shows the same error beside the chip once the menu is closed.
  if (app.project.branch_error)
    out.child(Box("branch-error")
                  .padding_x(4)
                  .font_size(11.5F)
                  .color(theme.danger)
                  .child(*app.project.branch_error));
  return out;
}

// Needs a known branch, as it reads the optional without a test. branch_picker() returns early
// when there is none.
Element branch_menu(const TarvApp& app, Cx& cx) {
  Box list("branch-list");
  list.max_height(210).scroll_y();
  // A copy, because the current branch may have to be added to it. If "main" is checked out and
  // the list holds only "dev", the menu shows "main" and then "dev". This way the current branch
  // is always there to be marked.
  std::vector<std::string> branches = app.project.branches;
  if (std::ranges::find(branches, *app.project.branch) == branches.end())
    branches.insert(branches.begin(), *app.project.branch);
  for (const std::string& branch : branches) list.child(branch_row(app, branch, cx));
  return popover("menu-branch", cx)
      .width(286)
      .child(list)
      .child(Box().height(1).fixed().margin(4, 4, 0, 4).fill(theme_of(cx).overlay_1))
      .child(new_branch(app, cx));
}

}  // namespace

// Gives nothing while no branch is known, and context_chips() then leaves the place empty.
std::optional<Element> branch_picker(TarvApp& app, bool upwards, Cx& cx) {
  if (!app.project.branch) return std::nullopt;
  const Theme& theme = theme_of(cx);
  // open_menu holds a single name, so this menu and the project menu cannot both be open.
  const bool open = app.window.open_menu == "branch";
  // `open` is the state before the click. If the menu was open, the click closes it and there is
  // nothing more to do. If it was closed, the form starts afresh: no old error, an empty field,
  // and the keyboard in that field. The app is held weakly, because the handler lives on after the
  // draw.
  const auto toggle = [call = toggle_menu("branch", cx), open, weak = cx.weak()](Window& window) {
    call(window);
    if (open) return;
    weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
      app.project.branch_error = std::nullopt;
      TarvApp::clear_input(app.project.branch_input, cx);
      window.focus(app.project.branch_input.read().focus_handle());
    });
  };
  Box chip("chip-branch");
  chip.row().height(26).fixed().padding_x(8).gap(5).align(Align::center).pill().cursor(Cursor::pointer);
  chip.font_size(12).color(open ? theme.text : theme.text_4).fill(open ? theme.overlay_1 : Color());
  chip.hover_style({.fill = theme.overlay_1, .color = theme.text});
  chip.child(icon("branch", 12.5F, open ? theme.text : theme.text_4));
  chip.child(Box().max_width(160).one_line().child(*app.project.branch));
  Box out;
  out.row().gap(6).align(Align::center);
  // Shown only with the menu closed, so that the error never appears twice. A click on it
  // dismisses it.
  if (!open && app.project.branch_error) {
    out.child(Box("branch-status-err")
                  .max_width(220)
                  .one_line()
                  .font_size(11.5F)
                  .color(theme.danger)
                  .cursor(Cursor::pointer)
                  .on_click(cx.listener([](TarvApp& app) { app.project.branch_error = std::nullopt; }))
                  .child(*app.project.branch_error));
  }
  // The menu function captures by reference, so it is good for this draw and must not be stored
  // for later.
  return out.child(dropdown({.id = "branch-picker",
                             .button = chip,
                             .open = open,
                             .menu = [&] { return branch_menu(app, cx); },
                             .toggle = toggle,
                             .upwards = upwards,
                             .right = true}));
}

namespace {

Element project_picker(const TarvApp& app, bool upwards, Cx& cx) {
  // A task with items keeps the folder it was begun in, so its name is taken from the task and
  // cannot be changed here. Before that, the chip shows the current folder and opens the project
  // menu.
  const app::TaskState* task = app.work.active_thread();
  if (task && !task->items.empty()) {
    return Box("context-project")
        .shrink(1)
        .min_width(0)
        .padding_x(9)
        .one_line()
        .font_size(12.5F)
        .color(theme_of(cx).text_5)
        .child(name_of(task->folder));
  }
  const bool open = app.window.open_menu == "project";
  return dropdown({.id = "project-picker",
                   .button = dropdown_chip("chip-project", name_of(app.work.cwd), open, cx),
                   .open = open,
                   .menu = [&] { return project_menu(app, cx); },
                   .toggle = toggle_menu("project", cx),
                   .upwards = upwards});
}

}  // namespace

// LATER: whether the task works in a worktree of its own. Tasks run in the project's folder until then.
Element context_chips(TarvApp& app, bool upwards, Cx& cx) {
  Box out("context-chips");
  out.row().fixed().padding_x(6).gap(6).align(Align::center);
  // The empty box takes the free width and pushes the branch to the right edge, while the project
  // stays at the left.
  out.child(project_picker(app, upwards, cx)).child(Box().fill_rest());
  if (auto branch = branch_picker(app, upwards, cx)) out.child(*branch);
  return out;
}

}  // namespace tarv::views
