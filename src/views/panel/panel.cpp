/*
 * Lays out the right panel as a header of tabs above the body of the chosen one, and handles its
 * sliding, resizing and closing. On each draw, panel_column asks how much of the panel shows and
 * builds it only if that is more than nothing. Its width is the user's wish in the app's panel
 * state, limited by the window at the time of drawing. The handle sets a flag there, and only
 * while it is set does the window's root listen to the pointer.
 */
#include "src/views/panel/panel.h"

#include "src/text/i18n.h"
#include "src/views/panel/parts.h"
#include "src/views/sidebar/sidebar.h"
#include "src/views/title_bar.h"

namespace tarv::views {

using namespace ui;
using app::PanelTab;
using app::TarvApp;
using Kind = PanelTab::Kind;

namespace {

// What the sidebar and the conversation leave to it.
float widest(const TarvApp& app, const Window& window) {
  const float sidebar = sidebar_shows(app) ? sidebar_width : 0;
  // The lower bound wins in a small window: at 600 without a sidebar, 600 - 360 leaves 240, but
  // the panel gets 300. The result is therefore never below narrowest_panel, which the clamp for
  // resizing relies on.
  return std::clamp(window.size().width - sidebar - conversation_width, narrowest_panel, 1600.0F);
}

float width_in(const TarvApp& app, const Window& window) {
  // Leaves the stored width alone, so the panel regains it when the window grows again.
  return std::min(app.panel.width, widest(app, window));
}

void close_tab(TarvApp& app, const PanelTab& tab, Cx& cx) {
  std::vector<PanelTab>& tabs = app.panel.tabs;
  // The last tab is never removed; closing it hides the panel instead, so there is always a tab to
  // come back to.
  if (tabs.size() < 2) return app.toggle_right_panel(cx);
  std::erase(tabs, tab);
  if (app.panel.tab == tab) app.panel.tab = tabs.front();
  cx.notify();
}

// Tabs that don't show are icons where there are many.
bool is_named(const TarvApp& app, bool selected, float width) {
  constexpr std::size_t few = 2;
  constexpr float wide = 400;
  // At a width of 420 two tabs are both named, but with a third only the selected one is. Below
  // 340 even that is an icon.
  return selected ? width >= 340 : width >= wide && app.panel.tabs.size() <= few;
}

Element tab_button(TarvApp& app, const PanelTab& tab, std::size_t at, float width, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const TabLook look = tab_look(app, tab);
  const bool selected = app.panel.tab == tab, named = is_named(app, selected, width);
  const std::string number = std::to_string(at), group = "rtg-" + number;
  Box out("rt-t-" + number);
  out.row()
      .fixed()
      .hover_group(group)
      .align(Align::center)
      .gap(5)
      .height(28)
      .padding_x(named ? 10 : 7)
      .pill()
      .cursor(Cursor::pointer)
      .font_size(12.5F)
      .on_click(cx.listener([tab](TarvApp& app, Cx& cx) { app.open_right_panel_tab(tab, cx); }));
  if (selected) {
    out.font_weight(500).color(theme.text).fill(theme.overlay_2);
  } else {
    out.color(theme.text_4).hover_style({.fill = theme.overlay_1, .color = theme.text});
  }
  out.child(icon(look.icon, 13, selected ? theme.text : theme.text_4));
  // A tab without a name ends here, with neither count nor cross; the tooltip tells its label
  // instead.
  if (!named) return out.tooltip([label = look.label, &app = cx.app()] { return tooltip(label, app); });
  out.child(Box().max_width(140).one_line().child(look.label));
  if (look.count > 0) out.child(Box().font_size(11).color(theme.text_4).child(std::to_string(look.count)));
  Box close("rt-x-" + number);
  close.absolute()
      .inset(5, 3, {}, {})
      .size(18)
      .center()
      .pill()
      .fill(theme.surface_5)
      .hidden()
      .group_hover_style(group, {.hidden = false})
      .hover_style({.fill = theme.overlay_2})
      .on_click(own_click(cx, [tab](TarvApp& app, Cx& cx) { close_tab(app, tab, cx); }))
      .child(icon("close", 9, theme.text));
  return out.child(close);
}

void refresh(TarvApp& app, Cx& cx) {
  app::RightPanelState& panel = app.panel;
  if (panel.tab.kind == Kind::review) {
    // The diffs read so far are dropped, so the review doesn't go on showing them after the
    // project has changed.
    panel.review.diffs.clear();
    app.sync_project_state(cx);
  }
  if (panel.tab.kind == Kind::files) refresh_files(app, cx);
  if (panel.tab.kind == Kind::folios) app.refresh_folios(cx);
  cx.notify();
}

Element header(TarvApp& app, Window& window, Cx& cx) {
  // Checked at each draw, because the open task can change without anyone touching the panel.
  if (app.panel.folios.asked != app.folio_set()) app.refresh_folios(cx);
  Box tabs("rt-tabs");
  tabs.row()
      .shrink(1)
      .min_width(0)
      .scroll_x()
      .scroll_handle(app.panel.tab_scroll)
      .gap(2)
      .align(Align::center);
  // A copy, so the loop doesn't depend on the tabs staying put while tab_button has the app in
  // hand.
  const std::vector<PanelTab> shown = app.panel.tabs;
  for (std::size_t i = 0; i < shown.size(); i++)
    tabs.child(tab_button(app, shown[i], i, width_in(app, window), cx));
  Element out = window_drag_region("rt-header");
  out.height(52).fixed().align(Align::center).gap(2).padding({0, window_buttons_width, 0, 10});
  return out.child(tabs)
      .child(add_button(app, window, cx))
      .child(Box().fill_rest())
      .child(icon_button("rt-refresh", "retry", 14, cx).on_click(cx.listener(refresh)))
      .child(icon_button("rt-close", "close", 14, cx).on_click(cx.listener(&TarvApp::toggle_right_panel)));
}

Element body(TarvApp& app, Cx& cx) {
  switch (app.panel.tab.kind) {
    case Kind::review:
      return review_tab(app, cx);
    case Kind::files:
      return files_tab(app, cx);
    case Kind::browser:
      return browser_tab(app, cx);
    case Kind::folios:
      return folios_tab(app, cx);
    case Kind::tasks:
      return tasks_tab(app, cx);
    case Kind::ios:
      return empty_tab("ios-empty", i18n::tr("iOS Simulator is only available on macOS."), cx);
    case Kind::memory:
    case Kind::document:
      // LATER: the view of memory notes, and studio documents. Neither is offered yet.
      return Box().fill_rest();
  }
  return Box();
}

// The share of the width that shows, from 0 to 1. It also drives the slide: it asks for another
// frame until 220 ms have passed, then drops the slide so that panel.open decides.
float drawn_part(TarvApp& app, Window& window, Cx& cx) {
  constexpr double slide_ms = 220;
  app::RightPanelState& panel = app.panel;
  if (!panel.slide) return panel.open ? 1 : 0;
  const double passed = (cx.app().now() - panel.slide->start) / slide_ms;
  // A late frame overshoots, as 330 ms give 1.5, so the value is clamped before easing.
  const float moved = anim::ease_out_5(std::clamp(static_cast<float>(passed), 0.0F, 1.0F));
  const float part = panel.slide->opening ? moved : 1 - moved;
  if (passed < 1) {
    window.next_frame();
  } else {
    panel.slide = std::nullopt;
  }
  return part;
}

}  // namespace

std::optional<Element> panel_column(TarvApp& app, Window& window, Cx& cx) {
  const float part = drawn_part(app, window, cx);
  // Tests the drawn part and not panel.open, since a closing panel must still be drawn while it
  // slides away.
  if (part <= 0) return std::nullopt;
  Box handle("right-resize");
  handle.absolute().inset(0, {}, 0, 0).width(5).cursor(Cursor::column_resize);
  handle.on_press(cx.listener([](TarvApp& app) { app.panel.resizing = true; }));
  Box content("right-panel");
  const float width = width_in(app, window);
  content.width(width).height(percent(100)).fixed();
  content.border_left(1, theme_of(cx).overlay_1).child(header(app, window, cx)).child(body(app, cx));
  // Only the outer box grows and clips; the content keeps its full width, so it isn't wrapped anew
  // at each step of the slide. The handle comes last to lie above the content.
  return Box().row().width(width * part).fixed().clip().child(content).child(handle);
}

void hear_panel_resizing(Element& root, const TarvApp& app, Cx& cx) {
  if (!app.panel.resizing) return;
  root.on_move(cx.listener([](TarvApp& app, MouseEvent& event, Window& window, Cx& cx) {
    // The panel ends at the window's right edge, so its width is what lies right of the pointer:
    // 1280 - 800 gives 480.
    app.panel.width =
        std::clamp(window.size().width - event.position.x, narrowest_panel, widest(app, window));
    cx.notify();
  }));
  const auto end = cx.listener([](TarvApp& app) { app.panel.resizing = false; });
  // The release counts outside the root too, else the panel would go on following the pointer.
  root.on_release(end).on_release_outside(end);
}

}  // namespace tarv::views
