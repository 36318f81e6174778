// What the palette lists.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

struct PaletteEntry {
  std::string label, hint;
  const char* icon = "";
  // The palette is closed by then.
  std::function<void(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx)> run;
};

// Of the open list, those that fit what is typed, the best first.
std::vector<PaletteEntry> palette_entries(const app::TarvApp& app);

void toggle_palette(app::TarvApp& app, app::PaletteState::Mode mode, ui::Window& window,
                    app::TarvApp::Cx& cx);
void open_find(app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);
// Each extra can be switched off in the settings.
bool has_extra(std::string_view name);

}  // namespace tarv::views
