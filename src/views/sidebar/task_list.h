// The sidebar's list: projects, their tasks, the forks of a task.
#pragma once

#include "src/ui/widgets.h"
#include "src/views/menus.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

ui::Element task_list(const app::TarvApp& app, Cx& cx);

// The tasks of a project that show, in their order: those that the search finds, or the archived ones, or the
// others with the pinned first.
std::vector<const ThreadEntry*> listed_tasks(const app::TarvApp& app, const ProjectGroup& project);
bool is_searching(const app::TarvApp& app);

// Menus (task_menus.cpp). Their keys in `window.open_menu`:
inline const std::string project_menu_key = "style:", task_menu_key = "thread:", delete_key = "del:",
                         menu_delete_key = "thread-del:";
ui::Element project_menu(const app::TarvApp& app, const ProjectGroup& project, Cx& cx);
ui::Element task_menu(const app::TarvApp& app, const std::string& id, Cx& cx);
// Asks "Delete?" before it deletes.
ui::Element delete_button(const app::TarvApp& app, const std::string& id, Cx& cx);

}  // namespace tarv::views
