// The first run: a cover, three steps and a last screen, in place of the whole window.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element onboarding(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);

}  // namespace tarv::views
