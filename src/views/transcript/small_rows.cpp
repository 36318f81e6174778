// Thoughts, plans and notices.
#include "src/text/i18n.h"
#include "src/ui/unicode.h"
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

Element line(const Theme& theme) {
  Box out;
  return out.font_size(13).line_height(21).color(theme.text_4);
}

// A status other than "completed" and "in_progress" shows as still to do, with the plain circle.
Element plan_entry(const app::PlanEntry& entry, const Theme& theme) {
  const bool done = entry.status == "completed", active = entry.status == "in_progress";
  const Color color = active ? theme.text : done ? theme.text_5 : theme.text_2;
  // The icon's box is as high as a line of text, 21, so the icon stays level with the first line
  // when the entry wraps.
  return Box()
      .row()
      .gap(8)
      .font_size(13)
      .line_height(21)
      .color(color)
      .child(Box().fixed().height(21).center().child(icon(done     ? "check-circle"
                                                          : active ? "task-run"
                                                                   : "circle",
                                                          13, done ? theme.text_4 : color)))
      .child(Box().fill_rest().child(todo_text(entry)));
}

}  // namespace

Element todo_text(const app::PlanEntry& entry) {
  return StyledText(entry.content,
                    {{.length = entry.content.size(), .strikethrough = entry.status == "completed"}});
}

Element thought_row(const TarvApp& app, const RowPlace& place, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const std::size_t index = place.row.items.front();
  // std::get throws for another type, so the row must hold a thought, as plain_row makes sure.
  const auto& thought = std::get<app::Thought>(place.task.items[index]);
  // The index alone would repeat in other tasks, so the task's id is part of the key. It is the
  // item's place in the task and not in the outline, so a thought stays open when earlier turns
  // come into view.
  const std::string key = Id("th-" + place.task.id, index);
  const bool open = app.chat.expanded.contains(key);
  Element header = opener(key, cx);
  // A thought that was not marked done stops pulsing once the task stops. In the finished form 0
  // seconds reads "Thought for a moment" and 75 reads "Thought for 1m 15s".
  if (thought.done || !place.task.running) {
    header.child(icon("thought", 14, theme.text_5))
        .child(line(theme)
                   .group_hover_style(key, {.color = theme.text_2})
                   .child(thought.seconds == 0
                              ? tr("Thought for a moment")
                              : i18n::tr_args("Thought for {n}", {{"n", duration_text(thought.seconds)}})));
  } else {
    header.child(pulsing(key + "-icon", icon("thought", 14, theme.text_4)))
        .child(pulsing_label(key + "-label", tr("Thinking"), 13, cx));
  }
  Box out;
  out.gap(4).child(header.child(chevron(open, theme)));
  const std::string_view text = trim_white_space(thought.text);
  // White space alone counts as no text, so an open thought without words adds no empty indented
  // block.
  if (open && !text.empty())
    out.child(indented(theme).font_size(13).line_height(21).color(theme.text_2).child(text));
  return out;
}

Element plan_row(const app::PlanItem& plan, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // Entries in progress don't count: of three, with one completed and one under way, the line says
  // "1 of 3".
  const auto done = std::ranges::count(plan.entries, "completed", &app::PlanEntry::status);
  const std::string count = i18n::tr_args(
      "{done} of {total}", {{"done", std::to_string(done)}, {"total", std::to_string(plan.entries.size())}});
  Element list = indented(theme).gap(3);
  for (const app::PlanEntry& entry : plan.entries) list.child(plan_entry(entry, theme));
  return Box()
      .gap(4)
      .child(Box()
                 .row()
                 .align(Align::center)
                 .gap(6)
                 .child(icon("todo", 14, theme.text_5))
                 .child(line(theme).child(tr("To-dos") + "  " + count)))
      .child(list);
}

Element notice_row(const app::NoticeItem& notice, Cx& cx) {
  const Theme& theme = theme_of(cx);
  // The level picks the icon alone; the danger color is left to error_row.
  const bool is_alert = notice.level == "error" || notice.level == "warning";
  return Box()
      .row()
      .gap(6)
      .font_size(12.5F)
      .line_height(18)
      .color(theme.text_5)
      .child(Box().fixed().height(18).center().child(icon(is_alert ? "alert" : "info", 13, theme.text_5)))
      .child(Box().fill_rest().child(notice.detail ? notice.title + "  " + *notice.detail : notice.title));
}

// Unlike a notice, whose title shows as it is, the error's text goes through tr.
Element error_row(const app::ErrorItem& error, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box()
      .row()
      .gap(8)
      .font_size(13)
      .line_height(20)
      .color(theme.danger)
      .child(Box().fixed().height(20).center().child(icon("alert", 14, theme.danger)))
      .child(Box().fill_rest().child(tr(error.text)));
}

}  // namespace tarv::views
