// The controls that every view is made of. They keep no state: the caller attaches handlers and places them.
#pragma once

#include "src/ui/text_input.h"
#include "src/ui/theme.h"

namespace tarv::ui {

Element icon(std::string name, float size, Color color);
Element button(Id id, std::string label, bool primary, const App& app);
// A square button with the id "ib-{name}".
Element icon_button(const std::string& name, std::string icon, float icon_size, const App& app);
Element toggle_switch(Id id, bool on, const App& app);
Element menu_item(Id id, std::string label, bool selected, const App& app);
// A button that opens a menu; `open` while it shows.
Element dropdown_chip(Id id, std::string label, bool open, const App& app);
Element text_field(const Entity<TextInput>& input, const App& app);
// Stands above a group of menu entries.
Element section_caption(std::string text, const App& app);
Element pulsing_label(std::string animation, std::string text, float size, const App& app);
Element spinner_row(Id id, std::string label, const App& app);
Element spinning(std::string animation, Element icon);
// A button with the menu that hangs on it. `toggle` is called for a press on the button, and to close the
// menu when the user presses elsewhere or Escape. The menu is only built while it is open.
struct Dropdown {
  Id id;
  Element button;
  bool open = false;
  std::function<Element()> menu;
  std::function<void(Window&)> toggle;
  bool upwards = false;  // as a composer's menus open
  bool right = false;    // ends where the button ends
};
Element dropdown(Dropdown parts);
// The ground of menus and popovers.
Element popover(Id id, const App& app);
Element tooltip(std::string text, const App& app);

// Lets an element come in: it rises from `offset` px below its place and grows opaque.
Element entrance(std::string id, Element element, float offset = 6);
// A click handler.
Handler<MouseEvent> copy_text_on_click(std::string text);
// A region that moves the window and holds its title.
Element window_drag_region(Id id);

namespace anim {
float ease_out_5(float t);
float ease_in_out(float t);
float pulse(float t);
float pulse_phased(float t, float phase);
}  // namespace anim

}  // namespace tarv::ui
