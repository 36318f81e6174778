// What the transcript's rows have in common.
#pragma once

#include "src/app/app.h"
#include "src/ui/widgets.h"
#include "src/views/transcript/outline.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

// Where a row stands.
struct RowPlace {
  const app::TaskState& task;
  const Row& row;
  bool is_end = false;  // the transcript's last
  bool in_running_turn() const { return task.running && row.items.front() >= task.turn_start; }
};

// Rows by kind; each in a file of its own.
ui::Element user_row(const RowPlace& place, Cx& cx);
ui::Element reply_row(const RowPlace& place, Cx& cx);
ui::Element thought_row(const app::TarvApp& app, const RowPlace& place, Cx& cx);
ui::Element todo_text(const app::PlanEntry& entry);  // struck through once it is done
ui::Element plan_row(const app::PlanItem& plan, Cx& cx);
ui::Element notice_row(const app::NoticeItem& notice, Cx& cx);
ui::Element error_row(const app::ErrorItem& error, Cx& cx);
ui::Element tool_row(const app::TarvApp& app, const app::ToolCallEntry& call, bool turn_runs, Cx& cx);
ui::Element explore_row(const app::TarvApp& app, const RowPlace& place, Cx& cx);
ui::Element activity_row(const app::TarvApp& app, const RowPlace& place, Cx& cx);
ui::Element undo_panel(const app::TarvApp& app, const RowPlace& place, Cx& cx);
ui::Element permission_card(const app::TarvApp& app, const app::PermissionRequest& request, Cx& cx);

// Any row that is no folded work.
ui::Element row_element(const app::TarvApp& app, const RowPlace& place, Cx& cx);

// Stands below the line that opens it.
ui::Element indented(const ui::Theme& theme);
// A line that opens and closes what `key` names.
ui::Element opener(const std::string& key, Cx& cx);
ui::Element chevron(bool open, const ui::Theme& theme);
// "3m 12s"
std::string duration_text(std::uint64_t seconds);
// Shows that its element is at work.
ui::Element pulsing(std::string id, ui::Element element);
ui::Element message_button(const ui::Id& id, const char* name, Cx& cx);
// Opens what a clicked link stands for.
std::function<void(const std::string& target, ui::Window&)> link_opener(Cx& cx);
ui::Color added_color(const ui::Theme& theme);

}  // namespace tarv::views
