// The strip on top of the window: what is open, and the window's buttons.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element title_bar(const app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
