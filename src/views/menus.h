// What menus have in common. `window.open_menu` names the one that is open.
#pragma once

#include "src/views/own_click.h"

namespace tarv::views {

// Opens or closes a menu. Once it is closed, the composer has the keyboard again.
std::function<void(ui::Window&)> toggle_menu(std::string name, app::TarvApp::Cx& cx);

// An entry with an icon; in menus, and in the sidebar.
ui::Element menu_entry(ui::Id id, std::string icon_name, std::string label, ui::Color color,
                       app::TarvApp::Cx& cx);

}  // namespace tarv::views
