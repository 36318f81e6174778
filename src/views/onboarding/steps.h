// The three steps, each in a file of its own, and what they share.
#pragma once

#include "src/store/db.h"
#include "src/text/i18n.h"
#include "src/ui/sprite.h"
#include "src/ui/widgets.h"
#include "src/views/onboarding/onboarding.h"

namespace tarv::views {

using Cx = app::TarvApp::Cx;

ui::Element provider_step(const app::TarvApp& app, int columns, bool tall, Cx& cx);
ui::Element looks_step(const app::TarvApp& app, Cx& cx);
ui::Element looks_preview(ui::Window& window, Cx& cx);
ui::Element role_cards(ui::Window& window, Cx& cx);
ui::Element notify_row(Cx& cx);

float side_of(float width);                // the margin beside everything but the backdrop
ui::Color ink_of(const ui::Theme& theme);  // for texts over the backdrop
bool has_provider(const app::TarvApp& app);
void go_to_step(app::TarvApp& app, int step, Cx& cx);

// A character whose feet stand at the point.
struct Stand {
  std::string id, key;
  float x, y, size;
  bool still = false;
  std::string then = {};
};
ui::Element character(const Stand& stand, ui::Window& window);
// Comes in a little later than what stands before it.
ui::Element rising(const std::string& id, ui::Element element, double delay_ms);

}  // namespace tarv::views
