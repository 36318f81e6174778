// The settings: a page in place of the chat, its navigation in place of the tasks.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

ui::Element settings_page(app::TarvApp& app, app::TarvApp::Cx& cx);
ui::Element settings_navigation(const app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
