// A chip with a session's option, its mode for example, and the menu to choose another value.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// `key` is the option's category or its id. Nothing when the session has no such option. `upwards`: the menu
// opens above the chip.
std::optional<ui::Element> option_picker(app::TarvApp& app, const std::string& key, app::TarvApp::Cx& cx,
                                         bool upwards = false);

}  // namespace tarv::views
