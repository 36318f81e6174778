// The window's frame: title bar, sidebar, and the page that is open.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

ui::Element main_window(app::TarvApp& app, ui::Window& window, Cx& cx);

// A plain stand-in for the composer to come.
ui::Element plain_composer(app::TarvApp& app, Cx& cx);

}  // namespace tarv::views
