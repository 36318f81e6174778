/*
 * Picks the element for a row of the transcript and supplies the small pieces that the row
 * builders share. row_element sends a row to the builder for its kind or, for a single item, for
 * the item's type, and wraps the row that the find bar points at. What is open is kept in
 * app.chat.expanded as a set of keys: opener toggles a key on a click, and the builders look up
 * the same key when they draw.
 */
#include "src/views/transcript/parts.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

namespace {

// The match of the find bar stands out, and comes into sight.
Element highlighted(const TarvApp& app, Element row, Cx& cx) {
  constexpr float below_top = 28;
  const auto reveal = [scroll = app.chat.scroll, wants = app.find.wants_place](Rect bounds, Window& window) {
    // Clears the request as it is read, so later frames leave the reader's own scrolling alone.
    if (!std::exchange(*wants, false)) return;
    // With the row at 478, the viewport at 50 and an offset of -100, the row is 400 too low: the
    // offset becomes -500 and the row ends up 28 below the viewport's top.
    scroll.set_offset({0, scroll.offset().y - (bounds.y - scroll.viewport().y - below_top)});
    window.redraw();
  };
  // The negative margins cancel the padding, so the row's content stays where it is without the
  // highlight.
  return Box("found")
      .margin(-6, -10, -6, -10)
      .padding({6, 10, 6, 10})
      .corner_radius(14)
      .fill(theme_of(cx).overlay_1)
      .child(Canvas(reveal, {}).absolute().inset(0, 0, 0, 0))
      .child(std::move(row));
}

Element plain_row(const TarvApp& app, const RowPlace& place, Cx& cx) {
  if (place.row.kind == Row::Kind::explore) return explore_row(app, place, cx);
  if (place.row.kind == Row::Kind::activity) return activity_row(app, place, cx);
  if (place.row.kind == Row::Kind::undo) return undo_panel(app, place, cx);
  // Undo rows have to be gone by now: their index is the prompt's, and they would be drawn as a
  // user message.
  const app::ChatItem& item = place.task.items[place.row.items.front()];
  if (std::holds_alternative<app::UserMessage>(item)) return user_row(place, cx);
  if (std::holds_alternative<app::AgentMessage>(item)) return reply_row(place, cx);
  if (std::holds_alternative<app::Thought>(item)) return thought_row(app, place, cx);
  if (const auto* call = std::get_if<app::ToolCallEntry>(&item))
    return tool_row(app, *call, place.in_running_turn(), cx);
  if (const auto* plan = std::get_if<app::PlanItem>(&item)) return plan_row(*plan, cx);
  if (const auto* notice = std::get_if<app::NoticeItem>(&item)) return notice_row(*notice, cx);
  return error_row(std::get<app::ErrorItem>(item), cx);
}

}  // namespace

Element row_element(const TarvApp& app, const RowPlace& place, Cx& cx) {
  Element row = plain_row(app, place, cx);
  const bool is_found = app.find.open && app.find.task == place.task.id &&
                        place.row.kind == Row::Kind::item && app.find.item == place.row.items.front();
  return is_found ? highlighted(app, std::move(row), cx) : row;
}

Element indented(const Theme& theme) {
  return Box().margin_left(6).padding({0, 0, 0, 16}).border_left(1, theme.overlay_2);
}

// One key serves as the element's id, its hover group and its entry in the set of open lines, so
// children that react to the hover must name the same key.
Element opener(const std::string& key, Cx& cx) {
  return Box(Id(key))
      .row()
      .align(Align::center)
      .gap(6)
      .hover_group(key)
      .cursor(Cursor::pointer)
      .on_click(cx.listener([key](TarvApp& app) {
        if (app.chat.expanded.erase(key) == 0) app.chat.expanded.insert(key);
      }));
}

Element chevron(bool open, const Theme& theme) {
  return icon(open ? "chevron-down" : "chevron-right", 11, theme.text_5).fixed();
}

// 45 gives "45s", 120 "2m" and 192 "3m 12s"; hours aren't split off, so 3600 gives "60m".
std::string duration_text(std::uint64_t seconds) {
  constexpr std::uint64_t minute = 60;
  if (seconds < minute) return std::to_string(seconds) + "s";
  const std::string minutes = std::to_string(seconds / minute) + "m";
  return seconds % minute == 0 ? minutes : minutes + " " + std::to_string(seconds % minute) + "s";
}

Element pulsing(std::string id, Element element) {
  return Animated(std::move(element), {.id = std::move(id),
                                       .duration = 950,
                                       .repeat = true,
                                       .easing = anim::ease_in_out,
                                       .step = [](Element& e, float t) { e.opacity(anim::pulse(t)); }});
}

Element message_button(const Id& id, const char* name, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(id)
      .size(24)
      .center()
      .fixed()
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .color(theme.text_2)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .child(Icon(name, 14));
}

std::function<void(const std::string&, Window&)> link_opener(Cx& cx) {
  // Captures a weak handle and not the outer `cx`, a reference that may be gone by the time of the
  // click; the inner `cx` is the one that update hands over.
  return [weak = cx.weak()](const std::string& target, Window& window) {
    weak.update(window.app(), [&](TarvApp& app, Cx& cx) { app.open_link(target, cx); });
  };
}

Color added_color(const Theme& theme) {
  return theme.is_dark() ? rgb(0x6CC48D) : rgb(0x1A7F42);
}

}  // namespace tarv::views
