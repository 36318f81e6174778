// The strip on top of the chat: what is open. And the window's buttons.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element title_bar(app::TarvApp& app, app::TarvApp::Cx& cx);

// Minimize, maximize and close stand in the window's corner, over whatever column is the last one; it keeps
// this much free.
inline constexpr float window_buttons_width = 140;
ui::Element window_buttons(app::TarvApp::Cx& cx);

}  // namespace tarv::views
