/*
 * Draws the list of completions beside the composer and binds the keys that move through it and
 * choose from it. The selection is a single index in the app's composer state, and picked() fits
 * it to the current list wherever it is read. A click, Enter and Tab all end in complete(). Both
 * public functions need at least one entry, so the caller must test for an empty list first.
 */
#include "src/text/i18n.h"
#include "src/ui/action_table.h"
#include "src/ui/widgets.h"
#include "src/views/composer/completion.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;
using Kind = Completion::Kind;

namespace {

// The index may be left over from a longer list: 5 with three entries becomes 2. A count of zero
// would wrap round to a huge number.
std::size_t picked(const TarvApp& app, std::size_t count) {
  return std::min(app.composer.picked, count - 1);
}

std::string label_of(const Completion& entry) {
  if (entry.kind == Kind::skill) return "$" + entry.name;
  if (entry.kind != Kind::file) return "/" + entry.name;
  // The folder stands in the description already, so it is cut from the front: "src/app/" with
  // "src/" shows as "app/".
  return entry.name.substr(entry.description.size());
}

Element entry_row(const Completion& entry, std::size_t index, bool selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out(Id("completion", index));
  out.row().height(32).fixed().padding_x(10).gap(9).align(Align::center).corner_radius(8);
  out.cursor(Cursor::pointer).font_size(12.5F).fill(selected ? theme.overlay_2 : Color());
  out.hover_style({.fill = theme.overlay_1});
  out.on_click(cx.listener([entry](TarvApp& app, Cx& cx) { complete(app, entry, cx); }));
  if (entry.kind == Kind::file)
    out.child(icon(entry.name.ends_with('/') ? "folder" : "file", 14, theme.text_4));
  // Descriptions of commands stand below each other.
  Box label;
  label.fixed().min_width(entry.kind == Kind::file ? 0 : 116).max_width(260).one_line().font_weight(500);
  out.child(label.child(label_of(entry)));
  return out.child(Box().fill_rest().one_line().color(theme.text_4).child(entry.description));
}

}  // namespace

Element completion_menu(const TarvApp& app, const std::vector<Completion>& entries, const Window& window,
                        bool upwards, Cx& cx) {
  Box list("completion-list");
  // Rows are 32 high, so this shows about eight of them, or five and a half in a low window.
  list.max_height(window.size().height < 620 ? 176 : 264).scroll_y();
  const std::size_t selected = picked(app, entries.size());
  // The handle is new at each draw and is told at once where to scroll, so the list follows the
  // arrows.
  ScrollHandle scroll;
  scroll.scroll_to_item(selected);
  list.scroll_handle(scroll);
  for (std::size_t i = 0; i < entries.size(); i++) list.child(entry_row(entries[i], i, i == selected, cx));
  Element menu = popover("completions", cx).width(460).child(list);
  menu.child(Box()
                 .fixed()
                 .padding({6, 10, 2, 10})
                 .font_size(11)
                 .color(theme_of(cx).text_5)
                 .child(tr("↑↓ Select   Enter / Tab Add   Esc Close")));
  Box place;
  // A place of no size takes no room in the composer, so opening the menu does not move the text.
  place.absolute().size(0).left(0);
  upwards ? place.top(-8) : place.bottom(-8);
  return place.child(Anchored(upwards ? Corner::bottom_left : Corner::top_left,
                              entrance("completions-in", menu, upwards ? 8 : -8)));
}

// The handlers keep copies of the count and the entries, since keys arrive after the draw. They
// must be bound anew whenever the list changes.
void hear_completion_keys(Element& composer, const std::vector<Completion>& entries, Cx& cx) {
  const std::size_t count = entries.size();
  const auto move = [&](Action action, std::size_t steps) {
    composer.on_action(action, cx.listener([count, steps](TarvApp& app) {
      app.composer.picked = (picked(app, count) + steps) % count;
    }));
  };
  // One step back is written as count - 1 forward, which avoids going below zero: of three
  // entries, 0 leads to (0 + 2) % 3 = 2, and 2 to 1.
  move(picker::PickUp, count - 1);
  move(picker::PickDown, 1);
  const auto choose = [entries](TarvApp& app, Cx& cx) {
    complete(app, Completion(entries[picked(app, entries.size())]), cx);
  };
  composer.on_action(picker::PickEnter, cx.listener(choose));
  composer.on_key_down(cx.listener([choose](TarvApp& app, KeyEvent& event, Window&, Cx& cx) {
    // Tab together with a modifier is not taken and goes on to other handlers.
    if (event.keystroke != Keystroke{.key = "tab"}) return;
    event.stop_propagation();
    choose(app, cx);
  }));
  // Only the trigger is cleared, so the typed text stays.
  composer.on_escape(cx.listener([](TarvApp& app) { app.composer.trigger = std::nullopt; }));
}

}  // namespace tarv::views
