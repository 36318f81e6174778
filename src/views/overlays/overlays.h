// What lies over the window or its conversation: the palette, the find bar, the list of shortcuts, messages.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

std::optional<ui::Element> palette(const app::TarvApp& app, app::TarvApp::Cx& cx);
std::optional<ui::Element> find_bar(const app::TarvApp& app, app::TarvApp::Cx& cx);
std::optional<ui::Element> shortcuts(const app::TarvApp& app, app::TarvApp::Cx& cx);
// The button in the title bar with what can be done with a conversation.
std::optional<ui::Element> extras_menu(const app::TarvApp& app, app::TarvApp::Cx& cx);

}  // namespace tarv::views
