// The window's left column: where to go, and the user's projects with their tasks.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

inline constexpr float sidebar_width = 260;

ui::Element sidebar(app::TarvApp& app, app::TarvApp::Cx& cx);
// Back and forward; the title bar has them while the sidebar is hidden.
ui::Element history_buttons(const app::TarvApp& app, app::TarvApp::Cx& cx);
// The search for tasks, ready to type in.
void search_tasks(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);
// Not while the panel has its place.
bool sidebar_shows(const app::TarvApp& app);
void toggle_sidebar(app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
