// The menu that completes what the user types: "/" commands, "$" skills, "@" files.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

struct Completion {
  enum class Kind : std::uint8_t { mode, new_task, page, command, skill, file };
  Kind kind = Kind::mode;
  std::string name, description;
};

// Those that fit the composer's text; empty while no menu is open.
std::vector<Completion> completions(const app::TarvApp& app, ui::Window& window);
void complete(app::TarvApp& app, const Completion& choice, app::TarvApp::Cx& cx);

ui::Element completion_menu(const app::TarvApp& app, const std::vector<Completion>& entries,
                            const ui::Window& window, bool upwards, app::TarvApp::Cx& cx);
// Lets the arrows, Enter, Tab and Escape work in the menu while the text keeps the focus.
void hear_completion_keys(ui::Element& composer, const std::vector<Completion>& entries,
                          app::TarvApp::Cx& cx);

}  // namespace tarv::views
