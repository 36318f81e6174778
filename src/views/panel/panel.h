// The panel on the right: what the open task has done and made.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// The column with its resize handle; nothing while the panel is closed.
std::optional<ui::Element> panel_column(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);
// While the handle is held, the window's root follows the pointer.
void hear_panel_resizing(ui::Element& root, const app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
