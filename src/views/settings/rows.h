// What every page of the settings is made of, and the pages.
#pragma once

#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/settings/settings.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;
using Elements = std::vector<ui::Element>;

// Each answers its parts from top to bottom. Texts are translated here.
Elements general_page(app::TarvApp& app, Cx& cx);
Elements runtime_page(app::TarvApp& app, Cx& cx);
Elements providers_page(app::TarvApp& app, Cx& cx);
Elements appearance_page(app::TarvApp& app, Cx& cx);
Elements extras_page(app::TarvApp& app, Cx& cx);
Elements shortcuts_page(app::TarvApp& app, Cx& cx);
Elements usage_page(const app::TarvApp& app, Cx& cx);
Elements about_page(app::TarvApp& app, Cx& cx);

ui::Element page_heading(const char* title, const char* subtitle, Cx& cx);
ui::Element section(const std::string& title, Elements rows, Cx& cx);

struct RowText {
  std::string title, description = {};
  const char* icon = nullptr;
  const char* tag = nullptr;
};
ui::Element control_row(const RowText& row, ui::Element control, Cx& cx);
// A text that can be clicked.
ui::Element link_button(const ui::Id& id, const std::string& label, bool emphasised, Cx& cx);
// One of a few choices that stand side by side.
ui::Element chip(const ui::Id& id, const std::string& label, bool selected, Cx& cx);
// A row whose switch shows and changes a preference.
ui::Element switch_row(const RowText& row, const char* id, const char* preference, bool otherwise, Cx& cx,
                       std::function<void(bool on, Cx&)> changed = {});
ui::Element side_by_side(Elements elements, float gap = 8);

}  // namespace tarv::views
