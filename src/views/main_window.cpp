#include "src/views/main_window.h"

#include "src/ui/action_table.h"
#include "src/ui/widgets.h"
#include "src/views/composer/composer.h"
#include "src/views/panel/panel.h"
#include "src/views/sidebar/sidebar.h"
#include "src/views/title_bar.h"
#include "src/views/transcript/transcript.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

namespace {

// The column on its way in or out.
std::optional<Element> sidebar_column(TarvApp& app, Window& window, Cx& cx) {
  constexpr double slide_ms = 220;
  float part = app.sidebar.shown ? 1 : 0;
  if (app.sidebar.slide) {
    const double passed = (cx.app().now() - app.sidebar.slide->start) / slide_ms;
    const float moved = anim::ease_out_5(std::clamp(static_cast<float>(passed), 0.0F, 1.0F));
    part = app.sidebar.slide->opening ? moved : 1 - moved;
    if (passed < 1) {
      window.next_frame();
    } else {
      app.sidebar.slide = std::nullopt;
    }
  }
  if (part <= 0) return std::nullopt;
  return Box().row().width(sidebar_width * part).fixed().clip().justify(Justify::end).child(sidebar(app, cx));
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
  on(command::ToggleSidebar, toggle_sidebar);
  on(command::ToggleRightPanel, &TarvApp::toggle_right_panel);
}

bool has_begun(const app::TaskState* task) {
  return task && (!task->items.empty() || task->running || (!task->loaded && !task->fresh));
}

}  // namespace

Element main_window(TarvApp& app, Window& window, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("window");
  out.row().full_size().fill(theme.bg).color(theme.text).focus_handle(app.window.root_focus);
  hear_actions(out, cx);
  if (auto column = sidebar_column(app, window, cx)) out.child(*column);
  Box main;
  const bool begun = has_begun(app.work.active_thread());
  main.fill_rest().child(title_bar(app, cx));
  main.child((begun ? transcript(app, cx) : welcome(app, window, cx)).fill_rest());
  if (app.window.notice) main.child(notice(*app.window.notice, cx));
  if (begun) main.child(Box().fixed().padding({4, 20, 18, 20}).child(composer(app, window, true, cx)));
  out.child(main);
  if (auto column = panel_column(app, window, cx)) out.child(*column);
  hear_panel_resizing(out, app, cx);
  return out.child(window_buttons(cx));
}

}  // namespace tarv::views
