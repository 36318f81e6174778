/*
 * Draws the animated background over the top 90 percent of its parent, keeping one view in the
 * window's element state and telling it at each draw whether it may move.
 */
#include "src/views/backdrop.h"

#include "src/backdrop/backdrop.h"
#include "src/store/db.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

Element sky(const TarvApp& app, Window& window, Cx& cx) {
  const Preferences& preferences = db::preferences();
  const auto view = window.element_state<backdrop::Backdrop>(
      "backdrop", [](Context<backdrop::Backdrop>& cx) { return backdrop::Backdrop(cx); });
  // Anything that lies over the page stops the motion, which also needs an active window, no
  // reduced motion and the preference.
  const bool covered =
      app.palette.mode || app.window.show_shortcuts || app.window.media || app.window.open_menu;
  const bool moves = preferences.flag("idle_pixel", true) && !cx.app().reduced_motion && !covered &&
                     window.platform().is_active();
  view.update(cx, [&](backdrop::Backdrop& self, const backdrop::Backdrop::Cx& cx) {
    self.show({.moves = moves, .opening = app.window.greeting}, cx);
  });
  return Box().absolute().left(0).right(0).top(0).height(percent(90)).child(ChildView(view).full_size());
}

}  // namespace tarv::views
