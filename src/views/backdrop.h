// The living landscape behind the first pages.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element sky(const app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);

}  // namespace tarv::views
