// The window's frame: title bar, sidebar, and the page that is open.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

ui::Element main_window(app::TarvApp& app, ui::Window& window, Cx& cx);

}  // namespace tarv::views
