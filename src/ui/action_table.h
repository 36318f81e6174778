// The application's own actions, the keys of all actions and the menu bar.
#pragma once

#include "src/ui/text_input.h"

namespace tarv::ui {

// "tarv::..." as texts.
namespace command {
inline constexpr Action Quit{"tarv::Quit"}, NewThread{"tarv::NewThread"}, GoBack{"tarv::GoBack"},
    GoForward{"tarv::GoForward"}, ToggleSidebar{"tarv::ToggleSidebar"},
    ToggleRightPanel{"tarv::ToggleRightPanel"}, OpenSettings{"tarv::OpenSettings"},
    SearchThreads{"tarv::SearchThreads"}, OpenFolder{"tarv::OpenFolder"}, StopTask{"tarv::StopTask"},
    FocusComposer{"tarv::FocusComposer"}, ShowShortcuts{"tarv::ShowShortcuts"}, Zoom{"tarv::Zoom"},
    Minimize{"tarv::Minimize"}, Hide{"tarv::Hide"}, HideOthers{"tarv::HideOthers"}, ShowAll{"tarv::ShowAll"},
    OpenHelp{"tarv::OpenHelp"}, OpenWebsite{"tarv::OpenWebsite"};
}  // namespace command
namespace tarv_extras {
inline constexpr Action CommandPalette{"tarv_extras::CommandPalette"},
    SavedPrompts{"tarv_extras::SavedPrompts"}, FindInTask{"tarv_extras::FindInTask"};
}
namespace picker {
inline constexpr Action PickUp{"picker::PickUp"}, PickDown{"picker::PickDown"}, PickLeft{"picker::PickLeft"},
    PickRight{"picker::PickRight"}, PickEnter{"picker::PickEnter"};
}

// Every key of the application, in the order in which they are bound.
std::span<const KeyBinding> default_bindings();
const std::vector<Menu>& menu_bar();

// The action of that name, as settings and other programs write it.
std::optional<Action> action_named(std::string_view name);

// Binds the keys and handles the actions that need no task: quitting, the window's own, the website's pages.
void install_actions(App& app, std::string website);

}  // namespace tarv::ui
