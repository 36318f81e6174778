/*
 * Switches window.open_menu between a menu's name and nothing, and builds the rows that menus
 * show.
 */
#include "src/views/menus.h"

#include "src/ui/widgets.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

// The returned function holds the app weakly, so a stored handler doesn't keep it alive. As there
// is one name for all menus, opening "b" while "a" is open replaces "a", and the focus stays put.
std::function<void(Window&)> toggle_menu(std::string name, Cx& cx) {
  return [weak = cx.weak(), name = std::move(name)](Window& window) {
    weak.update(window.app(), [&](TarvApp& app, Cx& cx) {
      const bool was_open = app.window.open_menu == name;
      app.window.open_menu = was_open ? std::nullopt : std::optional(name);
      // At once: a press elsewhere, which closes it too, may give the focus to another field.
      if (was_open) window.focus(app.composer.input.read().focus_handle());
      cx.notify();
    });
  };
}

// The caller adds the click. With text_2 as colour the icon gets the fainter text_4; with another
// colour it matches the label.
Element menu_entry(Id id, std::string icon_name, std::string label, Color color, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box(std::move(id))
      .row()
      .height(30)
      .fixed()
      .padding_x(8)
      .gap(9)
      .align(Align::center)
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .font_size(13)
      .color(color)
      .hover_style({.fill = theme.overlay_1, .color = theme.text})
      .child(icon(std::move(icon_name), 16, color == theme.text_2 ? theme.text_4 : color))
      .child(Box().fill_rest().one_line().child(label));
}

}  // namespace tarv::views
