#include "src/views/main_window.h"

#include "src/ui/action_table.h"
#include "src/ui/widgets.h"
#include "src/views/transcript/transcript.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

namespace {

Element window_button(const char* name, const App& app, void (PlatformWindow::*action)()) {
  const Theme& theme = theme_of(app);
  return Box(name)
      .size(28)
      .center()
      .corner_radius(8)
      .cursor(Cursor::pointer)
      .hover_style({.fill = theme.overlay_1})
      .on_click([action](MouseEvent&, Window& window) { (window.platform().*action)(); })
      .child(icon(name, 14, theme.text_4));
}

Element title_bar(const TarvApp& app, Cx& cx) {
  const app::TaskState* task = app.work.active_thread();
  return window_drag_region("title-bar")
      .height(46)
      .fixed()
      .padding_x(12)
      .gap(4)
      .child(Box().fill_rest().one_line().padding_x(8).font_size(13.5F).font_weight(600).child(
          task && task->title ? *task->title : ""))
      .child(window_button("win-min", cx, &PlatformWindow::minimize))
      .child(window_button("win-max", cx, &PlatformWindow::zoom))
      .child(window_button("win-close", cx, &PlatformWindow::close));
}

// The one message line.
Element notice(const std::string& text, Cx& cx) {
  const Theme& theme = theme_of(cx);
  return Box("notice")
      .row()
      .gap(8)
      .fixed()
      .align(Align::center)
      .margin(0, 24, 6, 24)
      .padding({8, 12, 8, 14})
      .corner_radius(12)
      .fill(theme.surface_1)
      .font_size(13)
      .color(theme.text_2)
      .child(Box().fill_rest().child(text))
      .child(Box("notice-close")
                 .size(22)
                 .center()
                 .cursor(Cursor::pointer)
                 .on_click(cx.listener([](TarvApp& app, Cx& cx) {
                   app.window.notice = std::nullopt;
                   cx.notify();
                 }))
                 .child(icon("close", 12, theme.text_4)));
}

// Actions that are about tasks and panels; they reach the window from any of its elements.
void hear_actions(Element& window, Cx& cx) {
  const auto on = [&](Action action, auto f) { window.on_action(action, cx.listener(f)); };
  on(command::NewThread, &TarvApp::new_task);
  on(command::OpenFolder, &TarvApp::pick_folder);
  on(command::StopTask, &TarvApp::stop_task);
  on(command::GoBack, &TarvApp::go_back);
  on(command::GoForward, &TarvApp::go_forward);
  on(command::OpenSettings, [](TarvApp& app, Cx& cx) { app.open_settings(app.settings.page, cx); });
  on(command::FocusComposer, [](TarvApp& app, Cx& cx) {
    app.window.refocus_composer = true;
    cx.notify();
  });
  on(command::ToggleSidebar, [](TarvApp& app, Cx& cx) {
    app.sidebar.shown = !app.sidebar.shown;
    app.sidebar.slide = app::Slide{cx.app().now(), app.sidebar.shown};
    cx.notify();
  });
  on(command::ToggleRightPanel, &TarvApp::toggle_right_panel);
}

}  // namespace

Element main_window(TarvApp& app, Window&, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("window");
  out.row().full_size().fill(theme.bg).color(theme.text).focus_handle(app.window.root_focus);
  hear_actions(out, cx);
  if (app.sidebar.shown) out.child(plain_sidebar(app, cx));
  Box main;
  main.fill_rest().child(title_bar(app, cx)).child(transcript(app, cx).fill_rest());
  if (app.window.notice) main.child(notice(*app.window.notice, cx));
  return out.child(main.child(plain_composer(app, cx)));
}

}  // namespace tarv::views
