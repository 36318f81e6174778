/*
 * Draws a whole window for one coding task out of fixed sample texts: a sidebar on the left, and
 * on the right a title bar, a transcript and a message box. TaskView::create makes the text input
 * once, and render then places that same input on each pass, so typed text isn't tied to one
 * drawing. The sidebar and the message box are built whole, while the transcript is a list that
 * asks for its entries by index through a callback. Colours are read from the app's theme in each
 * render and handed down to the helpers.
 */
#include "tests/ui/task_view.h"

#include "src/ui/widgets.h"

namespace tarv::ui::gallery {

namespace {

// The transcript's blocks and the message box share this greatest width. Both are centred inside a
// side padding of 24, so their edges line up in a wide window as long as they use the same number.
constexpr float column = 720;

Element paragraph(const char* text) {
  return Box().font_size(14).line_height(22.7F).child(text);
}

// The number goes into the row's id, so rows of one transcript need different ones: block() gives
// 0 and 1 to the first group and goes on with 2 in the later one. The title keeps its width and
// the detail takes the rest on one line, which leaves the check mark its place at the right edge.
Element tool_row(std::size_t i, const char* icon_name, const char* title, const char* detail,
                 const Theme& theme) {
  return Box(Id("tool", i))
      .row()
      .gap(8)
      .height(30)
      .align(Align::center)
      .font_size(13)
      .color(theme.text_4)
      .child(icon(icon_name, 15, theme.text_5))
      .child(Box()
                 .row()
                 .fill_rest()
                 .gap(8)
                 .align(Align::baseline)
                 .child(Text(title).no_wrap().fixed())
                 .child(Text(detail).fill_rest().one_line().font_family(Family::mono).font_size(12)))
      .child(icon("check", 13, theme.text_5));
}

Element diff(const Theme& theme) {
  // The green for added lines is picked here for dark and light themes. Its counterpart for
  // removed lines comes from the theme as danger.
  const Color added = rgb(theme.is_dark() ? 0x34D399 : 0x0B7A53);
  Box out("diff");
  out.corner_radius(12)
      .border(1, theme.overlay_1)
      .clip()
      .font_family(Family::mono)
      .font_size(12.5F)
      .line_height(20);
  out.child(Box()
                .row()
                .padding({7, 12, 7, 12})
                .gap(8)
                .align(Align::center)
                .fill(theme.surface_3)
                .font_family(Family::sans)
                .child(icon("file-edit", 14, theme.text_4))
                .child(Box().fill_rest().one_line().child("engine/net/retry.cpp"))
                .child(Text("+2").color(added))
                .child(Text("−1").color(theme.danger)));
  // The number beside each text is its kind: 1 added, -1 removed, 0 unchanged. Nothing counts
  // them, so the "+2" and "−1" in the header above have to be kept in step by hand with the two 1s
  // and the single -1 here.
  const std::pair<const char*, int> lines[] = {{"  while (attempts < limit) {", 0},
                                               {"-   sleep(1);", -1},
                                               {"+   const auto wait = backoff(attempts);", 1},
                                               {"+   clock.sleep(wait);", 1},
                                               {"  }", 0}};
  for (const auto& [text, kind] : lines) {
    // The sign of the kind picks the row's background: 1 gives the green at 12 percent, -1 the
    // danger colour at 12 percent, and 0 a default Color.
    const Color tint = kind > 0   ? added.with_alpha(0.12F)
                       : kind < 0 ? theme.danger.with_alpha(0.12F)
                                  : Color();
    out.child(Box()
                  .padding_x(12)
                  .fill(tint)
                  .color(kind == 0 ? theme.text_4 : theme.text)
                  .child(Text(text).no_wrap()));
  }
  return out;
}

// Cases 0 to 5 and the default make seven entries, the number that blocks_ is made with in the
// header. An entry added here needs that number raised too. Index 6 ends in the default, as would
// a larger one.
Element block(std::size_t index, const Theme& theme) {
  switch (index) {
    case 0:
      return Box()
          .row()
          .justify(Justify::end)
          .child(Box("question")
                     .max_width(percent(78))
                     .padding({10, 15, 10, 15})
                     .corner_radius(18)
                     .fill(theme.surface_3)
                     .child(paragraph("The client gives up after the first failed request. Let it try again, "
                                      "a little later each time, and test that.")));
    case 1:
      return Box()
          .gap(2)
          .child(tool_row(0, "search", "Searched", "retry|backoff  in engine/net", theme))
          .child(tool_row(1, "read", "Read",
                          "engine/net/retry.cpp, engine/net/client.cpp and the four tests that use them",
                          theme));
    case 2:
      return paragraph(
          "`retry` sleeps for one second whatever happened before. I'll let the wait double with each "
          "attempt, up to half a minute, and take the clock from outside so that the test needs no waiting.");
    case 3:
      return diff(theme);
    case 4:
      return Box().gap(2).child(tool_row(2, "terminal", "Ran", "./test -R net", theme));
    case 5:
      // The bar gives a width but no height, so its height depends on the row's alignment, which
      // is left at its default here, unlike in tool_row.
      return Box()
          .row()
          .gap(10)
          .child(Box().width(2).corner_radius(1).fill(theme.overlay_3))
          .child(Box()
                     .fill_rest()
                     .color(theme.text_4)
                     .child(paragraph("All 41 tests pass. The new one fails without the change.")));
    default:
      return paragraph("Failed requests are now tried five times, after 1, 2, 4, 8 and 16 seconds.");
  }
}

}  // namespace

Entity<TaskView> TaskView::create(App& app) {
  // The input can only be made with the context that the callback receives, so the view is put
  // together in there and returned to the app, which gives back the entity.
  return app.create<TaskView>([](Context<TaskView>& cx) {
    TaskView out;
    out.message_ = TextInput::create(cx, "Ask anything, / for commands", {.multiline = true});
    return out;
  });
}

Element TaskView::sidebar(const App& app) const {
  const Theme& theme = theme_of(app);
  Box out;
  out.width(248).fixed().fill(theme.sidebar).padding(10).gap(1);
  out.child(window_drag_region("sidebar-title")
                .height(36)
                .padding_x(8)
                .gap(8)
                .child(icon("mark", 16, theme.text))
                .child(Box().font_weight(700).font_size(15).child("Tarv")));
  // Captures the theme by reference, which holds because the lambda is used only inside this
  // method. The label takes the free width and so pushes the keys to the right edge.
  const auto action = [&](const char* icon_name, const char* label, const char* keys) {
    return Box()
        .row()
        .height(30)
        .padding_x(9)
        .gap(9)
        .align(Align::center)
        .corner_radius(9)
        .font_size(13)
        .color(theme.text_2)
        .hover_style({.fill = theme.overlay_1})
        .child(icon(icon_name, 16, theme.text_4))
        .child(Box().fill_rest().one_line().child(label))
        .child(Text(keys).font_size(11).color(theme.text_4));
  };
  out.child(action("compose", "New task", "Ctrl N")).child(action("search", "Search", "Ctrl K"));
  out.child(section_caption("engine", app).margin_top(8));
  const char* tasks[] = {"Retry failed requests", "Smaller start-up",
                         "A test for the lock file that was left behind", "Proxy settings"};
  // The 4 must match the array above. Only the first entry is passed true, and it has the same
  // title as the header in render().
  for (std::size_t i = 0; i < 4; i++) out.child(menu_item(Id("task", i), tasks[i], i == 0, app));
  // An empty box that takes the free height, which keeps the settings entry at the bottom.
  out.child(Box().grow());
  return out.child(action("settings", "Settings", "Ctrl ,"));
}

Element TaskView::composer(const App& app) const {
  const Theme& theme = theme_of(app);
  Element send = Box("send")
                     .size(30)
                     .fixed()
                     .center()
                     .pill()
                     .fill(theme.accent_2)
                     .cursor(Cursor::pointer)
                     .child(icon("send", 15, theme.on_accent));
  return Box("composer")
      .width(percent(100))
      .max_width(column)
      .center_x()
      .padding({13, 12, 10, 16})
      .gap(10)
      .corner_radius(20)
      .fill(theme.surface_4)
      .border(1, theme.overlay_1)
      .child(ChildView(message_))
      .child(Box()
                 .row()
                 .gap(4)
                 .align(Align::center)
                 .margin_left(-7.0F)  // the chips' texts stand below the message
                 .child(dropdown_chip("chip-mode", "Ask first", false, app))
                 .child(dropdown_chip("chip-model", "Large model", false, app))
                 .child(Box().grow())
                 .child(send));
}

Element TaskView::render(Window&, Context<TaskView>& cx) {
  // A copy, not a reference: the list's callback below captures the theme by value and so doesn't
  // depend on this call's locals whenever it runs.
  const Theme theme = theme_of(cx);
  // The first entry gets 24 above it and the others 9. Between two neighbours that makes 9 + 9 =
  // 18.
  Element list = BlockList("transcript", blocks_, [theme](std::size_t i, Window&) {
    return Box()
        .padding({i == 0 ? 24.0F : 9.0F, 24, 9, 24})
        .child(Box().width(percent(100)).max_width(column).center_x().child(block(i, theme)));
  });
  Element header = window_drag_region("title")
                       .height(46)
                       .fixed()
                       .padding_x(20)
                       .gap(8)
                       .child(Box().font_weight(600).font_size(13.5F).child("Retry failed requests"))
                       .child(Box().font_size(12.5F).color(theme.text_4).child("engine"));
  // Header and message box are fixed and the list fills the rest, so a lower window takes its
  // height from the transcript.
  Element main = Box()
                     .fill_rest()
                     .child(header)
                     .child(list.fill_rest())
                     .child(Box().fixed().padding({6, 24, 18, 24}).child(composer(cx)));
  return Box().row().full_size().fill(theme.bg).child(sidebar(cx)).child(main);
}

}  // namespace tarv::ui::gallery
