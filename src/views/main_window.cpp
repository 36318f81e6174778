#include "src/views/main_window.h"

#include "src/ui/widgets.h"

namespace tarv::views {

using namespace ui;

namespace {

Element window_button(const char* id, const char* name, const App& app, void (PlatformWindow::*action)()) {
  const Theme& theme = theme_of(app);
  return Box(id)
      .size(28)
      .center()
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .hover_style({.fill = theme.overlay_1})
      .on_click([action](MouseEvent&, Window& window) { (window.platform().*action)(); })
      .child(icon(name, 14, theme.text_4));
}

Element title_bar(const app::TarvApp& app, Cx& cx) {
  const app::TaskState* task = app.work.active_thread();
  return window_drag_region("title-bar")
      .height(46)
      .fixed()
      .padding_x(12)
      .gap(4)
      .child(Box().fill_rest().one_line().padding_x(8).font_size(13.5F).font_weight(600).child(
          task && task->title ? *task->title : ""))
      .child(window_button("win-min", "win-min", cx, &PlatformWindow::minimize))
      .child(window_button("win-max", "win-max", cx, &PlatformWindow::zoom))
      .child(window_button("win-close", "win-close", cx, &PlatformWindow::close));
}

}  // namespace

Element main_window(app::TarvApp& app, Window&, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("window");
  out.row().full_size().fill(theme.bg).color(theme.text).focus_handle(app.window.root_focus);
  if (app.sidebar.shown) out.child(plain_sidebar(app, cx));
  return out.child(Box().fill_rest().child(title_bar(app, cx)).child(plain_chat(app, cx).fill_rest()));
}

}  // namespace tarv::views
