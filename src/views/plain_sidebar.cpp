#include "src/ui/widgets.h"
#include "src/views/main_window.h"

namespace tarv::views {

using namespace ui;

Element plain_sidebar(app::TarvApp& app, Cx& cx) {
  const Theme& theme = theme_of(cx);
  Box out("sidebar");
  out.width(248).fixed().fill(theme.sidebar).padding(10).gap(1);
  out.child(window_drag_region("sidebar-title")
                .height(36)
                .padding_x(8)
                .gap(8)
                .child(icon("mark", 16, theme.text))
                .child(Box().font_weight(700).font_size(15).child("Tarv")));
  for (const ProjectGroup& project : app.work.projects) {
    out.child(section_caption(project.name, cx));
    for (const ThreadEntry& thread : project.threads)
      out.child(menu_item("task-" + thread.id, thread.title, app.work.open_session == thread.id, cx));
  }
  return out;
}

}  // namespace tarv::views
