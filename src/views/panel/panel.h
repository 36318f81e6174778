// The panel on the right: what the open task has done and made.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

inline constexpr float narrowest_panel = 300,
                       conversation_width = 360;  // what a conversation needs beside it

// The column with its resize handle; nothing while the panel is closed.
std::optional<ui::Element> panel_column(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);
// While the handle is held, the window's root follows the pointer.
void hear_panel_resizing(ui::Element& root, const app::TarvApp& app, app::TarvApp::Cx& cx);

// What the title bar tells of it.
struct ChangeCounts {
  std::size_t files = 0, added = 0, removed = 0;
};
ChangeCounts count_changes(app::TarvApp& app);  // as the tab for reviewing lists them
ui::Element line_counts(std::size_t added, std::size_t removed, const ui::Theme& theme);  // "+12 -3"
std::string preview_page(const app::TarvApp& app);  // the address that the open task can be seen at, or empty

}  // namespace tarv::views
