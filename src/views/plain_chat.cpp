/*
 * Draws the chat of the active thread and the input row that goes with it. The chat turns the
 * thread's items into elements in list order, then adds the working label and the first waiting
 * permission request. Nothing is kept here between calls: the task, the scroll position and the
 * typed text live in TarvApp and are read again at the next call. Clicks go back to TarvApp
 * through listeners, which hold copies of the ids they need.
 */
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/main_window.h"
#include "src/views/markdown/markdown.h"
#include "src/views/option_picker.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;

namespace {

// The message list and the composer are both centered at this maximum width, so their edges line
// up.
constexpr float column = 720;

// Kinds of item whose wording is put together from several fields come first; the rest fall
// through to the visit at the end.
std::string text_of(const app::ChatItem& item) {
  if (const auto* call = std::get_if<app::ToolCallEntry>(&item))
    return "⚙ " + call->title + " · " + call->status;
  // One line per entry, each ending in a newline. Just the exact status "completed" gets the
  // ticked box; any other status gets the empty one.
  if (const auto* plan = std::get_if<app::PlanItem>(&item)) {
    std::string out;
    for (const app::PlanEntry& entry : plan->entries)
      out += (entry.status == "completed" ? "☑ " : "☐ ") + entry.content + "\n";
    return out;
  }
  if (const auto* notice = std::get_if<app::NoticeItem>(&item))
    return notice->title + (notice->detail ? "\n" + *notice->detail : "");
  std::string out;
  // The requires test is decided at compile time for each kind of item. A kind without a text
  // field still compiles and gives an empty string.
  std::visit(
      [&](const auto& value) {
        if constexpr (requires { value.text; }) out = value.text;
      },
      item);
  return out;
}

// Links leave the program only for the web and for mail.
void open_link(const std::string& target, Window& window) {
  for (const char* start : {"https://", "http://", "mailto:"}) {
    if (target.starts_with(start)) return window.app().platform().open_url(target);
  }
}

// Agent replies go through markdown, the one branch that uses arriving and open_link. Everything
// else is plain text in a box, styled by kind.
Element message(const app::ChatItem& item, std::size_t index, bool arriving, const Theme& theme) {
  if (const auto* reply = std::get_if<app::AgentMessage>(&item))
    return markdown::render(reply->text, {.theme = theme, .arriving = arriving, .open_link = open_link});
  // The id comes from the position in the list, so an item keeps it as long as nothing is put in
  // or taken out before it.
  Box text(Id("item", index));
  text.font_size(14).line_height(22.7F).child(text_of(item));
  if (std::holds_alternative<app::UserMessage>(item))
    return text.align_self(Align::end)
        .max_width(percent(78))
        .padding({10, 15, 10, 15})
        .corner_radius(18)
        .fill(theme.surface_3);
  if (std::holds_alternative<app::ErrorItem>(item)) return text.color(theme.danger);
  return text.color(theme.text_4);
}

Element permission_card(const app::PermissionRequest& request, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("permission");
  out.gap(8).padding(14).corner_radius(14).border(1, theme.overlay_2).fill(theme.surface_1).font_size(13.5F);
  out.child(Box().font_weight(600).child(request.title));
  // An empty subject or text adds no box, which would otherwise leave a doubled gap in the card.
  for (const std::string& text : {request.subject, request.text}) {
    if (!text.empty()) out.child(Box().font_family(Family::mono).font_size(12.5F).child(text));
  }
  Box options;
  options.row().wrap().gap(8);
  // Options keep the order of the request, and the first one is passed to button with its flag
  // set.
  for (std::size_t i = 0; i < request.options.size(); i++) {
    const app::PermissionOption& option = request.options[i];
    options.child(button(Id("permit", i), option.name, i == 0, cx)
                      .on_click(cx.listener([id = request.id, choice = option.id](TarvApp& app, Cx& cx) {
                        app.answer_permission(id, choice, cx);
                      })));
  }
  return out.child(options);
}

}  // namespace

Element plain_chat(TarvApp& app, Cx& cx) {
  const Theme theme = theme_of(cx);
  Box list;
  list.width(percent(100)).max_width(column).center_x().gap(14).padding({12, 0, 24, 0});
  if (const app::TaskState* task = app.work.active_thread()) {
    // Only the last item of a running task can still be arriving. With three items that is i = 2,
    // since 2 + 1 == 3; once the task stops, none is.
    for (std::size_t i = 0; i < task->items.size(); i++)
      list.child(message(task->items[i], i, task->running && i + 1 == task->items.size(), theme));
    // A recovery text, when there is one, takes the place of the usual "Working".
    if (task->running) list.child(pulsing_label("working", task->recovery.value_or(tr("Working")), 13, cx));
    // One request is shown at a time, the oldest place in the list first; the next can appear once
    // this one is gone from the front.
    if (!task->permissions.empty()) list.child(permission_card(task->permissions.front(), cx));
  }
  // Without an active thread the list is empty, but the scrolling box is still returned.
  return Box("chat").padding_x(24).scroll_y().scroll_handle(app.chat.scroll).child(list);
}

Element plain_composer(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  // No active thread counts as not running, so the button then offers to send. The null test has
  // to come first.
  const bool running = task && task->running;
  Box pickers;
  pickers.row().fixed().gap(2).align_self(Align::end).padding_y(2);
  for (const char* option : {"mode", "model", "thought_level"}) {
    // option_picker may return nothing for an option; its place is then simply left out.
    if (auto picker = option_picker(app, option, cx, true)) pickers.child(std::move(*picker));
  }
  return Box("composer")
      .row()
      .fixed()
      .align(Align::end)
      .gap(8)
      .width(percent(100))
      .max_width(column)
      .center_x()
      .margin_bottom(18)
      .padding({10, 10, 10, 16})
      .corner_radius(20)
      .fill(theme.surface_4)
      .border(1, theme.overlay_1)
      .child(Box().fill_rest().padding_y(5).child(ChildView(app.composer.input)))
      .child(std::move(pickers))
      .child(Box(running ? "stop" : "send")
                 .size(30)
                 .center()
                 .pill()
                 .fill(theme.accent_2)
                 .cursor(Cursor::pointer)
                 .on_click(cx.listener([running](TarvApp& app, Cx& cx) {
                   // The flag was copied when the button was drawn, so a click does what its icon
                   // showed, even if the task has changed state since.
                   if (running) return app.stop_task(cx);
                   app.send_message(std::string(app.composer.input.read().content()), cx);
                 }))
                 .child(icon(running ? "stop" : "send", 15, theme.on_accent)));
}

}  // namespace tarv::views
