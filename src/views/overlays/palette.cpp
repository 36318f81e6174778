/*
 * Draws the palette over the window while palette.mode is set, and handles its keys and clicks.
 * Rows and keys both work from palette_entries, built anew each time, and the shared selected
 * index says which row enter will run. An entry is run only after the palette has closed, so it
 * may open the palette again in another mode.
 */
#include "src/text/i18n.h"
#include "src/ui/action_table.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/overlays/overlays.h"
#include "src/views/overlays/palette_entries.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;
using Mode = app::PaletteState::Mode;

namespace {

void close(TarvApp& app, Cx& cx) {
  app.palette.mode = std::nullopt;
  app.window.refocus_composer = true;
  cx.notify();
}

// The order matters: an entry may open the palette in another mode or the find bar, and closing
// afterwards would undo the first and draw the keyboard back to the composer from both.
void run(TarvApp& app, const PaletteEntry& entry, Window& window, Cx& cx) {
  close(app, cx);
  entry.run(app, window, cx);
}

// The stored index can lie beyond a list that typing has shortened: index 7 with 3 entries gives
// 2. The count must not be 0, as count - 1 would then wrap to a huge number and limit nothing.
std::size_t selected(const TarvApp& app, std::size_t count) {
  return std::min(app.palette.selected, count - 1);
}

// Explains an empty list only when nothing is typed; with a query, the cause is that nothing
// matches it.
const char* empty_text(const TarvApp& app) {
  if (trim_white_space(app.palette.input.read().content()).empty()) {
    if (app.palette.mode == Mode::prompts)
      return "No saved prompts yet. Write a message, then open this list to save it.";
    if (app.palette.mode == Mode::models)
      return "No other models are connected. Add one in Settings, under Providers.";
  }
  return "No matches";
}

Element entry_row(const PaletteEntry& entry, std::size_t index, bool is_selected, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(Id("pal", index))
      .row()
      .height(36)
      .fixed()
      .padding_x(12)
      .gap(10)
      .align(Align::center)
      .corner_radius(10)
      .cursor(Cursor::pointer)
      .fill(is_selected ? theme.overlay_2 : Color())
      .hover_style({.fill = theme.overlay_1})
      .on_click(cx.listener(
          [entry](TarvApp& app, MouseEvent&, Window& window, Cx& cx) { run(app, entry, window, cx); }))
      .child(icon(entry.icon, 15, is_selected ? theme.text : theme.text_4))
      .child(Box().shrink(1).min_width(0).one_line().font_size(13.5F).color(theme.text).child(entry.label))
      .child(Box().fixed().max_width(200).one_line().font_size(12).color(theme.text_4).child(entry.hint));
}

void hear_keys(Element& panel, Cx& cx) {
  const auto move = [](bool down) {
    return [down](TarvApp& app, Cx& cx) {
      // Counts afresh, since the query may have changed the list since the last key.
      const std::size_t count = palette_entries(app).size();
      if (count == 0) return;
      // Wraps at both ends. With 5 entries, up from 0 gives (0 + 4) % 5 = 4 and down from 4 gives
      // 5 % 5 = 0. Adding count - 1 for up avoids going below zero in an unsigned number.
      app.palette.selected = (selected(app, count) + (down ? 1 : count - 1)) % count;
      app.palette.scroll.scroll_to_item(app.palette.selected);
      cx.notify();
    };
  };
  panel.key_context("Picker").on_action(picker::PickUp, cx.listener(move(false)));
  panel.on_action(picker::PickDown, cx.listener(move(true)));
  panel.on_action(picker::PickEnter, cx.listener([](TarvApp& app, ActionEvent&, Window& window, Cx& cx) {
    const std::vector<PaletteEntry> entries = palette_entries(app);
    // The same clamped index as the drawn highlight, so enter runs the row that looks selected.
    if (!entries.empty()) run(app, entries[selected(app, entries.size())], window, cx);
  }));
  panel.on_escape(cx.listener(close)).on_press_outside(cx.listener(close));
}

}  // namespace

std::optional<Element> palette(const TarvApp& app, Cx& cx) {
  if (!app.palette.mode) return std::nullopt;
  const Theme& theme = theme_of(cx);
  Element panel = popover("palette", cx).width(600).max_width(percent(100)).padding(8).corner_radius(20);
  hear_keys(panel, cx);
  if (app.palette.mode != Mode::commands) {
    const char* title = app.palette.mode == Mode::prompts ? "Saved prompts" : "Try again with another model";
    panel.child(
        Box().padding({6, 12, 0, 12}).font_size(12.5F).font_weight(500).color(theme.text_4).child(tr(title)));
  }
  panel.child(Box()
                  .row()
                  .height(44)
                  .fixed()
                  .padding_x(12)
                  .gap(10)
                  .align(Align::center)
                  .child(icon("search", 15, theme.text_4))
                  .child(Box().fill_rest().child(ChildView(app.palette.input))));
  const std::vector<PaletteEntry> entries = palette_entries(app);
  if (entries.empty()) {
    panel.child(Box().padding({4, 12, 14, 12}).font_size(13).color(theme.text_4).child(tr(empty_text(app))));
  } else {
    Box list("palette-list");
    // The same handle that the arrow keys scroll by, so the selected row can be brought into view.
    list.max_height(396).scroll_y().scroll_handle(app.palette.scroll);
    for (std::size_t i = 0; i < entries.size(); i++)
      list.child(entry_row(entries[i], i, i == selected(app, entries.size()), cx));
    panel.child(list);
  }
  return Box("palette-veil")
      .absolute()
      .inset(0, 0, 0, 0)
      .align(Align::center)
      .padding({110, 20, 20, 20})
      .fill(theme.bg.with_alpha(0.5F))
      .occlude()
      .child(entrance("palette-in", panel, -6));
}

}  // namespace tarv::views
