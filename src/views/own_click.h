// Clicks on what stands within something that hears clicks itself.
#pragma once

#include "src/app/app.h"

namespace tarv::views {

// The row around it doesn't hear of this click.
template <class F>
auto own_click(app::TarvApp::Cx& cx, F f) {
  return cx.listener([f](app::TarvApp& app, ui::MouseEvent& event, ui::Window&, app::TarvApp::Cx& cx) {
    event.stop_propagation();
    f(app, cx);
    cx.notify();
  });
}

}  // namespace tarv::views
