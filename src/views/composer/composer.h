// Where the user writes: the text, what is attached to it, and how it is to be answered.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// `upwards`: its menus open above it.
ui::Element composer(app::TarvApp& app, ui::Window& window, bool upwards, app::TarvApp::Cx& cx);

// What shows instead of a conversation that has not begun: a greeting, the composer, ideas for a first task.
ui::Element welcome(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);

}  // namespace tarv::views
