// The conversation of the open task, in the middle of the window.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element transcript(app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
