/*
 * Draws the bar for searching in a conversation while find.open is set. The arrow buttons and the
 * up and down actions all lead to step_find, and place_of turns the app's matches and the current
 * item into the count. Closing ends the search and hands the keyboard back to the composer.
 */
#include "src/text/i18n.h"
#include "src/ui/action_table.h"
#include "src/ui/unicode.h"
#include "src/ui/widgets.h"
#include "src/views/overlays/overlays.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using i18n::tr;
using Cx = TarvApp::Cx;

namespace {

// Empty for a blank query. With 20 matches and the third one current it gives "3 of 20"; with no
// current item, or one that no longer matches, just "20".
std::string place_of(const TarvApp& app) {
  if (trim_white_space(app.find.input.read().content()).empty()) return {};
  const std::vector<std::size_t> found = app.found_messages();
  if (found.empty()) return tr("No matches");
  const auto current = app.find.item ? std::ranges::find(found, *app.find.item) : found.end();
  const std::string count = std::to_string(found.size());
  if (current == found.end()) return count;
  return i18n::tr_args("{i} of {n}", {{"i", std::to_string(current - found.begin() + 1)}, {"n", count}});
}

// The typed text stays in the input, and open_find doesn't clear it either. The current item is
// dropped, so the next search doesn't begin from an old place.
void close(TarvApp& app, Cx& cx) {
  app.find.open = false;
  app.find.item = std::nullopt;
  app.window.refocus_composer = true;
  cx.notify();
}

}  // namespace

std::optional<Element> find_bar(const TarvApp& app, Cx& cx) {
  if (!app.find.open) return std::nullopt;
  const Theme& theme = theme_of(cx);
  // Makes a new listener for each use; it copies the direction, since it outlives this call.
  const auto step = [&](bool backwards) {
    return cx.listener([backwards](TarvApp& app, Cx& cx) { app.step_find(backwards, cx); });
  };
  Box bar("find-bar");
  bar.row().width(330).height(40).gap(2).padding({0, 6, 0, 14}).align(Align::center).corner_radius(16);
  bar.fill(theme.surface_5).border(1, theme.overlay_2).font_size(13).occlude().key_context("Picker");
  bar.on_action(picker::PickUp, step(true)).on_action(picker::PickDown, step(false));
  bar.on_escape(cx.listener(close));
  bar.child(Box().fill_rest().child(ChildView(app.find.input)));
  bar.child(Box("find-count").fixed().padding_x(6).font_size(12).color(theme.text_4).child(place_of(app)));
  bar.child(icon_button("find-up", "arrow-up", 14, cx).on_click(step(true)));
  bar.child(icon_button("find-down", "arrow-down", 14, cx).on_click(step(false)));
  bar.child(icon_button("find-close", "close", 11, cx).on_click(cx.listener(close)));
  return entrance("find-bar", bar, -4);
}

}  // namespace tarv::views
