// Tool calls that stand together in one line.
#include "src/state/updates.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/views/transcript/parts.h"
#include "src/views/transcript/tool_words.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using app::ToolCallEntry;
using i18n::tr;
using i18n::tr_args;

namespace {

using Calls = std::vector<const ToolCallEntry*>;

// Pointers into task.items, in the row's order: they hold as long as the task's items don't
// change, so they are for one drawing call. std::get throws for another type, but `group` puts
// just tool calls into such rows.
Calls calls_of(const RowPlace& place) {
  Calls out;
  for (const std::size_t index : place.row.items)
    out.push_back(&std::get<ToolCallEntry>(place.task.items[index]));
  return out;
}

// The one that the line names while it works.
const ToolCallEntry* working(const RowPlace& place, const Calls& calls) {
  // A call may still count as running when its task has stopped; without this test its line would
  // go on pulsing.
  if (!place.task.running) return nullptr;
  // Goes from the end, so the latest of several running calls is named; testing before the
  // decrement lets the unsigned index stop at 0.
  for (std::size_t i = calls.size(); i-- > 0;) {
    if (is_running(*calls[i])) return calls[i];
  }
  return nullptr;
}

// `summary` and `color` show while nothing runs, `subject` while something does. `key` must be the
// one that `expanded` was asked for.
struct GroupLine {
  std::string key, icon, summary, subject;
  Color color;
};
Element group_line(const GroupLine& line, const ToolCallEntry* at_work, bool open, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Element out = opener(line.key, cx);
  if (at_work) {
    // The minimum width of 0 lets the subject shrink, so a long one doesn't push the chevron out
    // of the line.
    out.child(pulsing(line.key + "-icon", icon(line.icon, 14, theme.text).fixed()))
        .child(pulsing_label(line.key + "-label", tool_call_label(*at_work, true), 13, cx))
        .child(Box().min_width(0).one_line().font_size(12.5F).color(theme.text_2).child(line.subject));
  } else {
    out.child(icon(line.icon, 14, line.color).fixed())
        .child(Box()
                   .font_size(13)
                   .line_height(21)
                   .color(theme.text_4)
                   .group_hover_style(line.key, {.color = theme.text_2})
                   .child(line.summary));
  }
  return out.child(chevron(open, theme));
}

// `one` is a full text without a number to fill in; a count of 0 takes `many`.
std::string count_text(const char* one, const char* many, std::size_t count) {
  return count == 1 ? tr(one) : tr_args(many, {{"n", std::to_string(count)}});
}

std::string explored(const Calls& calls) {
  const auto reads = static_cast<std::size_t>(
      std::ranges::count_if(calls, [](const ToolCallEntry* call) { return call->kind == "read"; }));
  // Holds because kind_of lets just reads and searches into an explore row. Two reads and a search
  // give "Explored 2 files and 1 search"; calls are counted, so a file read twice counts as 2.
  const std::size_t searches = calls.size() - reads;
  if (searches == 0) return count_text("Read 1 file", "Read {n} files", reads);
  if (reads == 0) return count_text("Searched 1 time", "Searched {n} times", searches);
  return tr_args("Explored {files} and {searches}",
                 {{"files", count_text("1 file", "{n} files", reads)},
                  {"searches", count_text("1 search", "{n} searches", searches)}});
}

Element explored_line(const ToolCallEntry& call, const Theme& theme) {
  const bool failed = call.status == "failed";
  return Box()
      .row()
      .align(Align::center)
      .gap(8)
      .height(22)
      .child(icon(tool_call_icon(call), 13, failed ? theme.danger : theme.text_5).fixed())
      .child(Box()
                 .fixed()
                 .font_size(12.5F)
                 .color(failed ? theme.danger : theme.text_4)
                 .child(tool_call_label(call, is_running(call))))
      .child(Box()
                 .min_width(0)
                 .one_line()
                 .font_family(Family::mono)
                 .font_size(12)
                 .color(theme.text_2)
                 .child(words::one_line(app::tool_call_subject(call))));
}

}  // namespace

Element explore_row(const TarvApp& app, const RowPlace& place, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const Calls calls = calls_of(place);
  const ToolCallEntry* at_work = working(place, calls);
  // The first call's id keeps the key the same while later calls join, so an open group stays
  // open. front() needs a call, and `group` makes no row without one.
  const std::string key = "ex-" + calls.front()->id;
  const bool open = app.chat.expanded.contains(key);
  const std::string subject =
      at_work ? words::clip_chars(words::one_line(short_subject(app::tool_call_subject(*at_work))), 80) : "";
  Box out;
  out.gap(4).child(group_line({key, "explore", explored(calls), subject, theme.text_5}, at_work, open, cx));
  if (!open) return out;
  Element list = indented(theme).gap(2);
  for (const ToolCallEntry* call : calls) list.child(explored_line(*call, theme));
  return out.child(list);
}

Element activity_row(const TarvApp& app, const RowPlace& place, Cx& cx) {
  const Calls calls = calls_of(place);
  // A lone call needs no group line; when a second one joins, the row turns into a group.
  if (calls.size() == 1) return tool_row(app, *calls.front(), place.in_running_turn(), cx);
  const Theme& theme = theme_of(cx);
  const ToolCallEntry* at_work = working(place, calls);
  const auto all = [&](auto f) { return std::ranges::all_of(calls, f); };
  const auto uses_desktop = [](const ToolCallEntry* call) { return call->name == "computer_use"; };
  const bool is_desktop = all(uses_desktop);
  // A desktop call of kind "execute" is no command here, so a mix of both reads "Tool activity",
  // while three plain commands read "Command activity · 3 commands".
  const bool is_command =
      all([&](const ToolCallEntry* call) { return call->kind == "execute" && !uses_desktop(call); });
  // One failed call is enough to color the icon, though group_line uses that color just while
  // nothing is at work.
  const bool failed = !all([](const ToolCallEntry* call) { return call->status != "failed"; });
  const std::string key = "rn-" + calls.front()->id;
  const bool open = app.chat.expanded.contains(key);
  const GroupLine line{
      .key = key,
      .icon = is_desktop ? "desktop-action" : "terminal",
      .summary = tr_args(is_desktop   ? "Desktop activity · {n} actions"
                         : is_command ? "Command activity · {n} commands"
                                      : "Tool activity · {n} actions",
                         {{"n", std::to_string(calls.size())}}),
      .subject = at_work ? words::truncate_chars(words::one_line(app::tool_call_subject(*at_work)), 68) : "",
      .color = failed ? theme.danger : theme.text_5};
  Box out;
  out.gap(4).child(group_line(line, at_work, open, cx));
  if (!open) return out;
  Element list = indented(theme).gap(4);
  // The turn is judged by the row's first call. That holds for the others too, as a prompt between
  // two calls would have ended the run.
  for (const ToolCallEntry* call : calls) list.child(tool_row(app, *call, place.in_running_turn(), cx));
  return out.child(list);
}

}  // namespace tarv::views
