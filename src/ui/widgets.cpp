/*
 * Builds the toolkit's small controls as trees of boxes in the colours of the current theme. The
 * functions keep no state: whether something is on, selected or open comes in as an argument, and
 * presses go out through handlers, so the caller builds the element anew after a change. Moving
 * parts are wrapped in Animated, whose step function turns a progress `t` into opacity, place or
 * rotation by way of the curves in anim. An id for each animation is passed in or made from the
 * widget's own.
 */
#include "src/ui/widgets.h"

namespace tarv::ui {

namespace {

// In radians, so a sine over `t` from 0 to 1 goes round exactly once and a repeat joins without a
// jump.
constexpr float full_turn = 6.2831855F;

}  // namespace

namespace anim {
// Fast first, then slow: at half the time 1 - 0.5^5 = 0.97 of the way is done.
float ease_out_5(float t) {
  return 1 - std::pow(1 - t, 5.0F);
}
float ease_in_out(float t) {
  // Two parabolas that meet at 0.5, where both give 0.5.
  return t < 0.5F ? 2 * t * t : 1 - (2 - 2 * t) * (2 - 2 * t) / 2;
}
float pulse(float t) {
  // Moves between 0.42 and 1, so the element never vanishes; it begins and ends at 0.71.
  return (std::sin(full_turn * t) * 0.5F + 0.5F) * 0.58F + 0.42F;
}
float pulse_phased(float t, float phase) {
  // The sine is lifted to 0..1 before the power, as a negative base with a broken exponent has no
  // real result. The power makes the faint part longer than the bright one; the outcome lies
  // between 0.16 and 1. A larger phase comes to its peak later.
  return std::pow(std::sin(full_turn * (t - phase)) * 0.5F + 0.5F, 1.6F) * 0.84F + 0.16F;
}
}  // namespace anim

Element icon(std::string name, float size, Color color) {
  return Icon(std::move(name), size, color);
}

// A primary button already has a strong fill, so hovering dims it; any other gets a stronger
// overlay instead.
Element button(Id id, std::string label, bool primary, const App& app) {
  const Theme& theme = theme_of(app);
  return Box(std::move(id))
      .row()
      .height(30)
      .padding_x(12)
      .center()
      .fixed()
      .pill()
      .cursor(Cursor::pointer)
      .font_size(13)
      .font_weight(500)
      .fill(primary ? theme.accent_2 : theme.overlay_1)
      .color(primary ? theme.on_accent : theme.text)
      .hover_style(primary ? HoverStyle{.opacity = 0.88F} : HoverStyle{.fill = theme.overlay_2})
      .child(Text(std::move(label)).no_wrap());
}

Element icon_button(const std::string& name, std::string icon_name, float icon_size, const App& app) {
  const Theme& theme = theme_of(app);
  return Box("ib-" + name)
      .size(28)
      .fixed()
      .center()
      .corner_radius(9)
      .cursor(Cursor::pointer)
      .hover_style({.fill = theme.overlay_1})
      .child(icon(std::move(icon_name), icon_size, theme.text_2));
}

// Inside the padding of 2 there is room for 32 by 16, so the knob of 16 fills the height and moves
// by its own width between the two ends.
Element toggle_switch(Id id, bool on, const App& app) {
  const Theme& theme = theme_of(app);
  return Box(std::move(id))
      .row()
      .width(36)
      .height(20)
      .padding(2)
      .fixed()
      .align(Align::center)
      .justify(on ? Justify::end : Justify::start)
      .pill()
      .cursor(Cursor::pointer)
      .fill(on ? theme.accent_2 : theme.overlay_3)
      .hover_style({.opacity = 0.9F})
      .child(Box().size(16).pill().fill(on ? theme.on_accent : theme.text_2));
}

// The label stands in a box of its own that takes the rest of the row and clips, so a long one is
// cut off and doesn't widen the menu.
Element menu_item(Id id, std::string label, bool selected, const App& app) {
  const Theme& theme = theme_of(app);
  return Box(std::move(id))
      .row()
      .height(28)
      .padding_x(9)
      .gap(8)
      .align(Align::center)
      .corner_radius(10)
      .cursor(Cursor::pointer)
      .font_size(13)
      .color(selected ? theme.text : theme.text_2)
      .fill(selected ? theme.overlay_2 : Color())
      .hover_style({.fill = theme.overlay_1})
      .child(Box().fill_rest().clip().one_line().child(label));
}

Element dropdown_chip(Id id, std::string label, bool open, const App& app) {
  const Theme& theme = theme_of(app);
  Box chip(std::move(id));
  chip.row()
      .height(26)
      .padding_x(7)
      .gap(4)
      .align(Align::center)
      .fixed()
      .pill()
      .cursor(Cursor::pointer)
      .font_size(12.5F);
  if (open) {
    chip.color(theme.text).fill(theme.overlay_1);
  } else {
    // On hover a closed chip takes the look of an open one, which therefore needs no hover style.
    chip.color(theme.text_4).hover_style({.fill = theme.overlay_1, .color = theme.text});
  }
  chip.child(Text(std::move(label)).no_wrap());
  return chip.child(icon("chevron-down", 11, theme.text_5));
}

Element text_field(const Entity<TextInput>& input, const App& app) {
  return Box()
      .row()
      .height(36)
      .padding_x(14)
      .align(Align::center)
      .corner_radius(14)
      .fill(theme_of(app).overlay_1)  // shows on cards, too
      .cursor(Cursor::text)
      .on_press([input](MouseEvent& event, Window& window) {
        // The handler sits on the whole field, so a press on the padding beside the text reaches
        // the input too. It holds its own copy of the entity, because it runs long after this
        // function has returned.
        input.update(window.app(),
                     [&](TextInput& self, const TextInput::Cx& cx) { self.press(event, window, cx); });
      })
      .child(ChildView(input));
}

Element section_caption(std::string text, const App& app) {
  return Box().padding({6, 10, 4, 10}).font_size(11.5F).color(theme_of(app).text_5).child(text);
}

Element pulsing_label(std::string animation, std::string text, float size, const App& app) {
  Element label = Box()
                      .row()
                      .height(size + 8)
                      .align(Align::center)
                      .fixed()
                      .font_size(size)
                      .line_height(size + 8)
                      .color(theme_of(app).text_2)
                      .child(Text(std::move(text)).no_wrap());
  // The easing keeps 0 and 1 in place, where the pulse has the same value, so the cycle closes
  // smoothly.
  return Animated(label, {.id = std::move(animation),
                          .duration = 1400,
                          .repeat = true,
                          .easing = anim::ease_in_out,
                          .step = [](Element& element, float t) { element.opacity(anim::pulse(t)); }});
}

Element spinning(std::string animation, Element icon) {
  return Animated(std::move(icon), {.id = std::move(animation),
                                    .duration = 900,
                                    .repeat = true,
                                    .step = [](Element& element, float t) { element.turn(t); }});
}

Element spinner_row(Id id, std::string label, const App& app) {
  constexpr int dots = 4;
  Box grid;
  // Four dots of 2.2 take 8.8 of the 13, which leaves three gaps of 1.4.
  grid.size(13).fixed().justify(Justify::between);
  for (int r = 0; r < dots; r++) {
    Box row;
    row.row().justify(Justify::between);
    for (int c = 0; c < dots; c++) {
      // Dots on the same diagonal share a phase, so the light runs from the top left to the bottom
      // right. The last dot has 0.16 * 6 = 0.96, almost a whole cycle behind the first.
      const float phase = 0.16F * static_cast<float>(r + c);
      Element dot = Box().size(2.2F).pill().fill(theme_of(app).accent_2);
      row.child(Animated(dot, {.id = id + "-d" + std::to_string(r) + "-" + std::to_string(c),
                               .duration = 1150,
                               .repeat = true,
                               .step = [phase](Element& element, float t) {
                                 element.opacity(anim::pulse_phased(t, phase));
                               }}));
    }
    grid.child(row);
  }
  Box out(id);
  return out.row()
      .align(Align::center)
      .gap(8)
      .child(grid)
      .child(pulsing_label(id + "-txt", std::move(label), 13, app));
}

// The wrapper listens for presses elsewhere: one on the button is none, or it would close and open at once.
Element dropdown(Dropdown parts) {
  constexpr float gap = 6;
  // One handler for the click, the press outside and the escape key, hence the event of any type.
  // Whether the menu then opens or closes is up to the caller's function.
  const auto toggle = [call = std::move(parts.toggle)](auto&, Window& window) { call(window); };
  Box wrapper(parts.id);
  wrapper.fixed().child(parts.button.on_click(toggle));
  // While closed, the menu isn't even built, and nothing listens for outside presses or the escape
  // key.
  if (!parts.open) return wrapper;
  // The menu is held by the corner nearest to the button: one that opens upwards stands on its
  // bottom corner and grows away from it.
  const Corner corner = parts.upwards ? (parts.right ? Corner::bottom_right : Corner::bottom_left)
                                      : (parts.right ? Corner::top_right : Corner::top_left);
  Box place;
  // A point without size, outside the normal layout, so an open menu doesn't move the button or
  // its neighbours.
  place.absolute().size(0);
  // A negative distance puts the point beyond the button's edge, which makes the gap.
  parts.upwards ? place.top(-gap) : place.bottom(-gap);
  parts.right ? place.right(0) : place.left(0);
  return wrapper.on_press_outside(toggle).on_escape(toggle).child(
      place.child(Anchored(corner, entrance(parts.id + "-menu", parts.menu()))));
}

Element popover(Id id, const App& app) {
  const Theme& theme = theme_of(app);
  return Box(std::move(id))
      .padding(5)
      .corner_radius(14)
      .fill(theme.surface_5)
      .border(1, theme.overlay_2)
      .occlude();
}

Element tooltip(std::string text, const App& app) {
  const Theme& theme = theme_of(app);
  return Box()
      .padding({5, 9, 5, 9})
      .corner_radius(8)
      .fill(theme.surface_5)
      .border(1, theme.overlay_2)
      .font_size(12)
      .color(theme.text_2)
      .child(text);
}

// The element starts invisible and `offset` away, and ends in place and opaque. With an offset of
// 8, half the time leaves only 8 * 0.03125 = 0.25 to go. The step sets top and opacity itself, so
// values that the element had for these don't last.
Element entrance(std::string id, Element element, float offset) {
  return Animated(std::move(element),
                  {.id = std::move(id), .easing = anim::ease_out_5, .step = [offset](Element& e, float t) {
                     e.top(offset * (1 - t)).opacity(t);
                   }});
}

Handler<MouseEvent> copy_text_on_click(std::string text) {
  return [text = std::move(text)](MouseEvent&, Window& window) {
    // The text is copied and not moved out, so the handler can run again and again.
    window.app().platform().set_clipboard({text, {}, {}});
  };
}

Element window_drag_region(Id id) {
  return Box(std::move(id)).row().align(Align::center).drag_region();
}

}  // namespace tarv::ui
