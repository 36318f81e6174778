/*
 * Builds the title bar's menu of extras from the shared extras table, leaving out those switched
 * off in the preferences. A click shuts the menu and hands the extra's id to run_extra, which the
 * palette uses too.
 */
#include "src/text/i18n.h"
#include "src/ui/widgets.h"
#include "src/views/menus.h"
#include "src/views/overlays/overlays.h"
#include "src/views/overlays/palette_entries.h"

namespace tarv::views {

using namespace ui;
using app::TarvApp;
using Cx = TarvApp::Cx;

std::optional<Element> extras_menu(const TarvApp& app, Cx& cx) {
  const auto is_offered = [](const Extra& extra) { return has_extra(extra.id); };
  // With all extras switched off there is no button at all, rather than one with an empty menu.
  if (std::ranges::none_of(extras, is_offered)) return std::nullopt;
  const auto menu = [&] {
    Element out = popover("extras-menu", cx).width(270);
    for (const Extra& extra : extras) {
      if (!is_offered(extra)) continue;
      const auto run = [id = extra.id](TarvApp& app, MouseEvent&, Window& window, Cx& cx) {
        // Shut before the extra runs: open_find does not clear open_menu itself, so the menu would
        // stay open beside the find bar.
        app.window.open_menu = std::nullopt;
        run_extra(id, app, window, cx);
        cx.notify();
      };
      // False because an extra is an action and has no current value to mark, unlike the choices
      // in an option's menu.
      out.child(menu_item("ex-" + std::string(extra.id), i18n::tr(extra.title), false, cx)
                    .on_click(cx.listener(run))
                    .child(Box().fixed().font_size(12).color(theme_of(cx).text_4).child(extra.keys)));
    }
    return out;
  };
  return dropdown({.id = "extras",
                   .button = icon_button("tb-more", "more", 16.5F, cx),
                   .open = app.window.open_menu == "extras",
                   .menu = menu,
                   .toggle = toggle_menu("extras", cx),
                   .right = true});
}

}  // namespace tarv::views
