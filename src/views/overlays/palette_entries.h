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

// What can be done with an open conversation besides talking. Each can be switched off in the settings.
struct Extra {
  std::string_view id;
  const char *title, *icon, *keys;
};
inline constexpr Extra extras[] = {{"find", "Find in conversation", "search", "Ctrl+F"},
                                   {"prompts", "Saved prompts", "chat", "Ctrl+Shift+S"},
                                   {"retry", "Try again with another model", "retry", ""},
                                   {"export", "Export to Markdown", "download", ""}};
bool has_extra(std::string_view id);
void run_extra(std::string_view id, app::TarvApp& app, ui::Window& window, app::TarvApp::Cx& cx);

}  // namespace tarv::views
