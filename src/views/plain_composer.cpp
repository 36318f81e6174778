/*
 * Builds the input row of a chat: the text field, the pickers for mode, model and thought level,
 * and one round button that either sends or stops. Whether the active task is running decides the
 * button's id, icon and action together.
 */
#include "src/ui/widgets.h"
#include "src/views/main_window.h"
#include "src/views/option_picker.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;

constexpr float column = 720;

Element plain_composer(TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  const app::TaskState* task = app.work.active_thread();
  // Tested for null first, because there may be no active thread; the row then shows the send
  // button.
  const bool running = task && task->running;
  Box pickers;
  pickers.row().fixed().gap(2).align_self(Align::end).padding_y(2);
  for (const char* option : {"mode", "model", "thought_level"}) {
    // The picker is optional: where none comes back, the row closes up without it.
    if (auto picker = option_picker(app, option, cx, true)) pickers.child(std::move(*picker));
  }
  return Box("composer")
      .row()
      .fixed()
      .align(Align::end)
      .gap(8)
      .width(percent(100))
      .max_width(column)
      .center_x()
      .margin_bottom(18)
      .padding({10, 10, 10, 16})
      .corner_radius(20)
      .fill(theme.surface_4)
      .border(1, theme.overlay_1)
      .child(Box().fill_rest().padding_y(5).child(ChildView(app.composer.input)))
      .child(std::move(pickers))
      .child(Box(running ? "stop" : "send")
                 .size(30)
                 .center()
                 .pill()
                 .fill(theme.accent_2)
                 .cursor(Cursor::pointer)
                 .on_click(cx.listener([running](TarvApp& app, Cx& cx) {
                   // Stopping leaves the typed text untouched, since the return comes before the
                   // field is read.
                   if (running) return app.stop_task(cx);
                   app.send_message(std::string(app.composer.input.read().content()), cx);
                 }))
                 .child(icon(running ? "stop" : "send", 15, theme.on_accent)));
}

}  // namespace tarv::views
