// The panel's tabs, each in a file of its own, and what they share.
#pragma once

#include "engine/base/text/text.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/own_click.h"
#include "src/views/panel/panel.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

ui::Element review_tab(app::TarvApp& app, Cx& cx);
ui::Element files_tab(app::TarvApp& app, Cx& cx);
ui::Element browser_tab(app::TarvApp& app, Cx& cx);
ui::Element folios_tab(app::TarvApp& app, Cx& cx);
ui::Element tasks_tab(const app::TarvApp& app, Cx& cx);
// A folio as its kind wants to be seen.
ui::Element folio_body(const app::TarvApp& app, const Folio& folio, Cx& cx);
void open_folio_page(app::TarvApp& app, const Folio& folio, Cx& cx);  // in the system's browser

// "+" with its menu.
ui::Element add_button(app::TarvApp& app, ui::Window& window, Cx& cx);

// What the tabs' buttons say and count.
struct TabLook {
  std::string label, icon;
  std::size_t count = 0;  // 0 isn't shown
};
TabLook tab_look(app::TarvApp& app, const app::PanelTab& tab);

const std::vector<app::ReviewEntry>& review_entries(app::TarvApp& app);
std::vector<std::string> local_addresses(const app::TarvApp& app);  // of servers that the open task has named
std::size_t open_items(const app::TarvApp& app);                    // to-dos and subagents that aren't done

void list_folder(app::TarvApp& app, const std::string& path, Cx& cx);  // beside the main thread
void refresh_files(app::TarvApp& app, Cx& cx);
// A tab without content: one text in the middle.
ui::Element empty_tab(const std::string& id, const std::string& text, Cx& cx);
ui::Element code_line(const std::string& text, const std::vector<syntax::Token>& tokens,
                      const ui::Theme& theme);
// "src/main.cpp" as its name and its folder.
std::pair<std::string, std::string> name_and_folder(std::string_view path);

}  // namespace tarv::views
