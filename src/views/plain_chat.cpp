#include "src/ui/widgets.h"
#include "src/views/main_window.h"

namespace tarv::views {

using namespace ui;

Element plain_chat(app::TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("chat");
  out.child(Box().fill_rest());
  return out.child(Box("composer")
                       .fixed()
                       .margin(6, 24, 18, 24)
                       .padding({13, 12, 13, 16})
                       .corner_radius(20)
                       .fill(theme.surface_4)
                       .border(1, theme.overlay_1)
                       .child(ChildView(app.composer.input)));
}

}  // namespace tarv::views
